import type { TextKey } from '../../shared/texts/text-key.ts'
import { useI18n } from '../texts/i18n.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import classes from './keycaps.module.css'
import { BindingKeycaps } from './keycaps.tsx'
import { useKeyBindingMap } from './use-key-binding-map.ts'
import { useShortcutsOn } from './use-shortcuts-on.ts'

interface DictationHintProps {
  /** What becomes of the words, where they don't go to the cursor. */
  text?: TextKey
  onSetShortcut: () => void
}

/** Which key dictates, and how. */
export function DictationHint({ text = 'home.dictationHint', onSetShortcut }: DictationHintProps) {
  const { t } = useI18n()
  const bindings = useKeyBindingMap()
  const areOn = useShortcutsOn()
  // Keeps the place, so that what stands below doesn't jump.
  if (!bindings) return <div className={classes.hint}>&nbsp;</div>
  const binding = bindings.dictation?.[0]
  return (
    <div className={classes.hint}>
      {binding && areOn ? (
        <>
          <BindingKeycaps binding={binding} size="sm" />
          {t(text)}
        </>
      ) : (
        <>
          {t(areOn ? 'home.dictationUnbound' : 'error.hotkeysOff')}
          <LinkButton onClick={onSetShortcut}>{t('home.setShortcut')}</LinkButton>
        </>
      )}
    </div>
  )
}
