import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from './notices.tsx'

/** Long enough for who looks at the keyboard, or is just away. */
const OFFER_MS = 600_000

/** For what was typed into something that another computer has deleted meanwhile. */
export function useOfferText(): (text: string) => void {
  const { t } = useI18n()
  const notify = useNotify()
  return (text) =>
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
}
