import { askInMessageBox } from '../windows/message-box.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

export interface UpdatePrompter {
  askConsent(version: string, releaseNotes: unknown, mandatory: boolean): Promise<'download' | 'later' | 'skip'>
  askRestart(version: string, mandatory: boolean): Promise<'restart' | 'later'>
}

export function createDialogPrompter(): UpdatePrompter {
  return {
    async askConsent(version, releaseNotes, mandatory) {
      const t = getPopupTranslator()
      const notes =
        typeof releaseNotes === 'string' ? `\n\n${t('update.dialog.releaseNotesHeading')}\n${releaseNotes}` : ''
      if (mandatory) {
        const button = await askInMessageBox({
          type: 'info',
          title: t('update.dialog.requiredTitle'),
          message: `${t('update.dialog.requiredMessage', { version })}\n\n${t('update.dialog.mandatoryNote')}${notes}`,
          buttons: [t('update.dialog.updateNow')],
          defaultId: 0,
          cancelId: -1,
        })
        return button === 0 ? 'download' : 'later'
      }
      const button = await askInMessageBox({
        type: 'info',
        title: t('update.dialog.availableTitle'),
        message: t('update.dialog.availableMessage', { version }) + notes,
        buttons: [t('update.dialog.downloadNow'), t('update.dialog.later'), t('update.dialog.skipVersion')],
        defaultId: 0,
        cancelId: 1,
      })
      return button === 0 ? 'download' : button === 2 ? 'skip' : 'later'
    },

    async askRestart(version, mandatory) {
      const t = getPopupTranslator()
      if (mandatory) {
        await askInMessageBox({
          type: 'warning',
          title: t('update.dialog.requiredInstallTitle'),
          message: t('update.dialog.requiredRestartMessage', { version }),
          buttons: [t('update.dialog.restartInstallNow')],
          defaultId: 0,
          cancelId: 0,
        })
        return 'restart'
      }
      const button = await askInMessageBox({
        type: 'info',
        title: t('update.dialog.readyTitle'),
        message: t('update.dialog.readyMessage', { version }),
        buttons: [t('update.dialog.restartInstallNow'), t('update.dialog.installOnExit')],
        defaultId: 0,
        cancelId: 1,
      })
      return button === 0 ? 'restart' : 'later'
    },
  }
}
