import { CloseButton, TextInput } from '@mantine/core'
import { useDebouncedValue } from '@mantine/hooks'
import { IconSearch } from '@tabler/icons-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { VK } from '../../shared/keys/binding.ts'
import { shortcutKey } from '../shortcut-key.ts'
import { useI18n } from '../texts/i18n.tsx'
import { withOwnShortcuts } from '../texts/shortcut-names.ts'
import classes from './page.module.css'
import { isImeComposingEvent, isTypingTarget } from './typing-target.ts'
import { VisuallyHidden } from './visually-hidden.tsx'

/** Once for a word, and not for each of its letters. */
const TOLD_AFTER_MS = 600

interface SearchInputProps {
  value: string
  onChange: (value: string) => void
  placeholder: string
  /** How much was found, for who doesn't see the list change; undefined while nothing is searched for. */
  found?: number | undefined
  /** "/" and "Ctrl K" also focus the field from anywhere in the window; any other text is only shown. */
  shortcut?: string
  autoFocus?: boolean
}

export function SearchInput({
  value,
  onChange,
  placeholder,
  found,
  shortcut = '/',
  autoFocus = false,
}: SearchInputProps) {
  const { t } = useI18n()
  const field = useRef<HTMLInputElement>(null)
  const [told] = useDebouncedValue(found, TOLD_AFTER_MS)

  useEffect(() => {
    const matches = FOCUS_CHORDS[shortcut]
    if (!matches) return
    const focusField = (event: globalThis.KeyboardEvent) => {
      if (!matches(event)) return
      event.preventDefault()
      field.current?.focus()
    }
    window.addEventListener('keydown', focusField)
    return () => window.removeEventListener('keydown', focusField)
  }, [shortcut])

  useEffect(() => {
    if (autoFocus) field.current?.focus()
  }, [autoFocus])

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Escape') return
    // The browser would empty the field as well.
    if (isImeComposingEvent(event)) event.preventDefault()
    else if (value) onChange('')
    else event.currentTarget.blur()
  }

  return (
    <>
      <VisuallyHidden aria-live="polite">
        {told !== undefined && t('unifiedSearch.resultCount', { count: told })}
      </VisuallyHidden>
      <TextInput
        ref={field}
        type="search"
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
        onKeyDown={onKeyDown}
        className={classes.search}
        leftSection={<IconSearch size={16} color="var(--vy-text-tertiary)" aria-hidden="true" />}
        rightSectionWidth={value || shortcut.length < 2 ? 36 : 64}
        rightSection={
          value ? (
            <CloseButton size="sm" aria-label={t('common.clear')} onClick={() => onChange('')} />
          ) : (
            shortcut && (
              <span aria-hidden="true" className={classes.keyHint}>
                {withOwnShortcuts(shortcut.replace('Ctrl', t('keybinding.key.ctrl')))}
              </span>
            )
          )
        }
      />
    </>
  )
}

const FOCUS_CHORDS: Record<string, ((event: globalThis.KeyboardEvent) => boolean) | undefined> = {
  '/': (event) =>
    (event.key === '/' || isSlashKey(event)) &&
    !event.ctrlKey &&
    !event.metaKey &&
    !event.altKey &&
    !isTypingTarget(event.target),
  'Ctrl K': (event) =>
    (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && shortcutKey(event) === 'k',
}

/** It writes "." in Russian and Ukrainian layouts, and "б" in the Bulgarian one. */
const isSlashKey = ({ code, keyCode, shiftKey }: globalThis.KeyboardEvent) =>
  code === 'Slash' && keyCode === VK.Slash && !shiftKey
