import { useI18n } from '../texts/i18n.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import classes from './keycaps.module.css'
import { BindingKeycaps } from './keycaps.tsx'
import { useKeyBindingMap } from './use-key-binding-map.ts'

/** Which key dictates, and how. */
export function DictationHint({ onSetShortcut }: { onSetShortcut: () => void }) {
  const { t } = useI18n()
  const binding = useKeyBindingMap()?.dictation?.[0]
  return (
    <div className={classes.hint}>
      {binding ? (
        <>
          <BindingKeycaps binding={binding} size="sm" />
          {t('home.dictationHint')}
        </>
      ) : (
        <>
          {t('home.dictationUnbound')}
          <LinkButton onClick={onSetShortcut}>{t('home.setShortcut')}</LinkButton>
        </>
      )}
    </div>
  )
}
