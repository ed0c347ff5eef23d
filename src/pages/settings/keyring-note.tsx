import { useEffect, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { SettingNote } from './setting-note.tsx'

/** Shown where nothing can lock secrets in, so that they end with the program, as on a Linux desktop without a keyring. */
export function KeyringNote() {
  const { t } = useI18n()
  const [keepsSecrets, setKeepsSecrets] = useState(true)
  useEffect(() => whenAnswered(desktopApi.system.keepsSecrets(), setKeepsSecrets), [])
  return keepsSecrets ? null : <SettingNote tone="warning">{t('settings.noKeyring')}</SettingNote>
}
