import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from './notices.tsx'

/** Opens an address in the system's browser. Where that fails, the user can at least take the address along. */
export function useOpenAddress(): (url: string) => void {
  const { t } = useI18n()
  const notify = useNotify()
  return (url) =>
    void desktopApi.system
      .openExternal({ url })
      .catch(() => null)
      .then((answer) => {
        if (answer?.success) return
        notify({
          severity: 'error',
          message: t('common.addressNotOpened', { address: url }),
          action: { label: t('common.copy'), onClick: () => void navigator.clipboard.writeText(url) },
        })
      })
}
