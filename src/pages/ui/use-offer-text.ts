import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from './notices.tsx'

/** Long enough for who looks at the keyboard, or is just away. */
const OFFER_MS = 600_000

/** For what was typed into something that another computer has deleted meanwhile. */
export function useOfferText(): (text: string) => void {
  const { t } = useI18n()
  const notify = useNotify()
  const offer = (text: string) =>
    notify({
      message: t('common.deletedWhileEditing'),
      severity: 'warning',
      duration: OFFER_MS,
      action: {
        label: t('common.copy'),
        onClick: () =>
          navigator.clipboard.writeText(text).then(
            () => notify({ message: t('common.copied'), severity: 'success' }),
            () => notify({ message: t('records.action.copyFailed'), severity: 'error' }),
          ),
      },
    })
  // Who was signed out has lost nothing: it is there again after the next sign-in.
  return (text) =>
    whenAnswered(desktopApi.cloudSync.getState(), ({ authenticated }) => {
      if (authenticated) offer(text)
    })
}
