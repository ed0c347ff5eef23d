import { TextInput } from '@mantine/core'
import { Fragment, type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { type KeyBinding, kb, MODIFIER_FLAGS, type ModifierFlag, VK } from '../../shared/keys/binding.ts'
import { KEY_CATALOG, KEY_CATALOG_GROUP_LABEL_KEYS, type KeyCatalogEntry } from '../../shared/keys/catalog.ts'
import { formatBindingSegments, printedSign } from '../../shared/keys/display.ts'
import { getPlatform, useSegmentText } from '../keys/binding-text.ts'
import { useKeySigns } from '../keys/key-signs.ts'
import { BindingKeycaps, Keycap } from '../keys/keycaps.tsx'
import { searchKeyCatalog } from '../keys/search-catalog.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import classes from './settings.module.css'

export const NO_MODIFIERS: Readonly<Record<ModifierFlag, boolean>> = {
  ctrl: false,
  alt: false,
  shift: false,
  meta: false,
}

export interface ListChoice {
  entry: KeyCatalogEntry | null
  modifiers: Readonly<Record<ModifierFlag, boolean>>
}

interface KeyCatalogListProps {
  choice: ListChoice
  candidate: KeyBinding | null
  onChange: (choice: ListChoice) => void
  /** Enter on the key that is chosen already. */
  onSubmit: () => void
}

const idOf = ({ device, code }: KeyCatalogEntry) => `${device}:${code}`

/** For keys that can't be pressed here: every key there is, with the modifiers beside it. */
export function KeyCatalogList({ choice, candidate, onChange, onSubmit }: KeyCatalogListProps) {
  const { t } = useI18n()
  const textOf = useSegmentText()
  const [query, setQuery] = useState('')
  const { entry: chosen, modifiers } = choice
  const signs = useKeySigns()
  const translated = useMemo(
    () =>
      Object.fromEntries(
        KEY_CATALOG.flatMap((entry) => {
          const name = entry.labelKey ? t(entry.labelKey) : printedSign(entry, signs)
          return name ? [[idOf(entry), name]] : []
        }),
      ),
    [t, signs],
  )
  const found = useMemo(() => searchKeyCatalog(query, translated), [query, translated])

  const selectable = found.filter(({ disabledReasonKey }) => !disabledReasonKey)
  const entrance = selectable.find((entry) => entry === chosen) ?? selectable[0]

  const search = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => search.current?.focus(), [])
  const onSearchKey = (event: KeyboardEvent) => {
    if (isImeComposingEvent(event)) return
    if (event.key === 'ArrowDown') {
      event.preventDefault()
      list.current?.querySelector<HTMLElement>('[role="option"][tabindex="0"]')?.focus()
    } else if (event.key === 'Enter' && entrance) {
      event.preventDefault()
      if (entrance === chosen) onSubmit()
      else if (query.trim()) onChange({ entry: entrance, modifiers })
    }
  }

  return (
    <>
      <div className={classes.modifiers}>
        <PhosphorText variant="label">{t('keybinding.ui.modifiers')}</PhosphorText>
        {MODIFIER_FLAGS.map((flag) => (
          <PhysicalButton
            key={flag}
            size="sm"
            selected={modifiers[flag]}
            aria-pressed={modifiers[flag]}
            onClick={() => onChange({ entry: chosen, modifiers: { ...modifiers, [flag]: !modifiers[flag] } })}
          >
            {formatBindingSegments(kb(VK.F1, { [flag]: true }), getPlatform())
              .slice(0, 1)
              .map(textOf)}
          </PhysicalButton>
        ))}
      </div>
      <div className={classes.modifiers}>
        <PhosphorText variant="label">{t('keybinding.ui.selectedKey')}</PhosphorText>
        {candidate && <BindingKeycaps binding={candidate} size="sm" />}
      </div>
      <TextInput
        ref={search}
        mt={12}
        aria-label={t('keybinding.ui.search')}
        placeholder={t('keybinding.ui.search')}
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
        onKeyDown={onSearchKey}
      />
      <div
        ref={list}
        role="listbox"
        aria-label={t('keybinding.ui.tabList')}
        tabIndex={-1}
        className={classes.keyList}
        onKeyDown={walkOptions}
      >
        {found.length === 0 && <div className={classes.keyGroup}>{t('keybinding.ui.searchEmpty')}</div>}
        {found.map((entry, index) => (
          <Fragment key={idOf(entry)}>
            {entry.group !== found[index - 1]?.group && (
              <div role="presentation" className={classes.keyGroup}>
                {t(KEY_CATALOG_GROUP_LABEL_KEYS[entry.group])}
              </div>
            )}
            <KeyOption
              entry={entry}
              name={translated[idOf(entry)]}
              selected={entry === chosen}
              isEntrance={entry === entrance}
              onChoose={() => onChange({ entry, modifiers })}
            />
          </Fragment>
        ))}
      </div>
    </>
  )
}

function walkOptions(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  event.preventDefault()
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="option"]:enabled')]
  const index = options.indexOf(event.target as HTMLElement)
  options[index + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
}

interface KeyOptionProps {
  entry: KeyCatalogEntry
  /** The key's name in the window's language, where it has one. */
  name: string | undefined
  selected: boolean
  /** The one that the Tab key reaches; the arrow keys go on from there. */
  isEntrance: boolean
  onChoose: () => void
}

function KeyOption({ entry, name, selected, isEntrance, onChoose }: KeyOptionProps) {
  const { t } = useI18n()
  const words = name ?? entry.label
  const cap = (getPlatform() === 'darwin' ? entry.macLabel : undefined) ?? words
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      tabIndex={isEntrance ? 0 : -1}
      disabled={entry.disabledReasonKey !== undefined}
      className={classes.keyOption}
      onClick={onChoose}
    >
      <Keycap size="sm" muted={entry.disabledReasonKey !== undefined}>
        {cap}
      </Keycap>
      {words !== cap && <span>{words}</span>}
      {entry.disabledReasonKey && <span className={classes.keyReason}>{t(entry.disabledReasonKey)}</span>}
    </button>
  )
}
