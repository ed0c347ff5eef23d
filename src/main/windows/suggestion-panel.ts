import type { KeyBindingActionId, KeyBindingMap } from '../../shared/keys/actions.ts'
import {
  type BindingPlatform,
  formatBindingSegments,
  joinBindingSegments,
  type KeySigns,
} from '../../shared/keys/display.ts'
import type { SuggestionKeyHints, SuggestionOverlayContent } from '../../shared/popups/payloads.ts'
import { SUGGESTIONS_SHOWN } from '../../shared/popups/placement.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

export const SUGGESTION_PANEL_SIZE = { width: 460, height: 238 }

/** The page draws exactly these heights; the window is computed from them, because it never measures itself. */
const CHROME_HEIGHT = 22
const STATUS_HEIGHT = 32
const ITEM_HEIGHT = 44
const ITEM_GAP = 2
const CORRECTION_HEIGHT = 30
const FOOTER_HEIGHT = 50

function suggestionPanelHeight(
  candidateCount: number,
  activeIndex: number,
  generating: boolean,
  warmingUp: boolean,
  { hasPartialText = false, hasCorrection = false, hasNotice = false } = {},
): number {
  const count = Math.max(0, Math.floor(candidateCount))
  const busy = warmingUp || (count === 0 && (generating || hasNotice))
  const rows = count === 0 ? Number(hasPartialText) : rowsOnActivePage(count, activeIndex)
  const height =
    CHROME_HEIGHT +
    (busy ? STATUS_HEIGHT : 0) +
    rows * ITEM_HEIGHT +
    Math.max(0, rows - 1) * ITEM_GAP +
    (count > 0 && hasCorrection ? CORRECTION_HEIGHT : 0) +
    (count > 0 ? FOOTER_HEIGHT : 0)
  return Math.min(height, SUGGESTION_PANEL_SIZE.height)
}

function rowsOnActivePage(count: number, activeIndex: number): number {
  const index = Math.min(Math.max(Math.floor(activeIndex) || 0, 0), count - 1)
  return Math.min(SUGGESTIONS_SHOWN, count - Math.floor(index / SUGGESTIONS_SHOWN) * SUGGESTIONS_SHOWN)
}

export function heightOfContent(content: SuggestionOverlayContent): number {
  return suggestionPanelHeight(
    content.candidates.length,
    content.activeIndex,
    content.generating === true,
    content.warmingUp === true,
    {
      hasPartialText: Boolean(content.partialText),
      hasCorrection: Boolean(content.correction),
      hasNotice: Boolean(content.notice),
    },
  )
}

interface KeyLabel {
  modifiers: string[]
  key: string
}

/** The user's own keys for the overlay. Modifiers that all of them share are named once, in front. */
export function suggestionKeyHints(
  bindings: KeyBindingMap,
  platform: BindingPlatform,
  t: (key: TextKey) => string,
  signs?: KeySigns,
): SuggestionKeyHints {
  const labelOf = (action: KeyBindingActionId): KeyLabel | undefined => {
    const binding = bindings[action][0]
    if (!binding) return undefined
    const labels = formatBindingSegments(binding, platform, signs).map(({ i18nKey, label }) =>
      i18nKey ? t(i18nKey) : label,
    )
    return { modifiers: labels.slice(0, -1), key: labels.at(-1) ?? '' }
  }
  const previous = labelOf('suggestion-prev')
  const next = labelOf('suggestion-next')
  const accept = labelOf('suggestion-accept')
  const word = labelOf('suggestion-accept-word')

  const bound = [previous, next, accept].filter((label) => label !== undefined)
  const common = bound[0]?.modifiers ?? []
  const areShared = common.length > 0 && bound.every(({ modifiers }) => isSame(modifiers, common))
  const text = (label: KeyLabel | undefined, isShort = areShared) => {
    if (!label) return null
    return isShort ? label.key : joinBindingSegments([...label.modifiers, label.key], platform)
  }

  return {
    shared: areShared ? joinBindingSegments(common, platform) : null,
    move: previous && next ? [text(previous), text(next)].join(areShared ? '' : ' / ') : text(previous ?? next),
    accept: text(accept),
    word: text(word, areShared && word !== undefined && isSame(word.modifiers, common)),
    close: 'Esc',
  }
}

function isSame(some: readonly string[], others: readonly string[]): boolean {
  return some.length === others.length && some.every((label, index) => label === others[index])
}
