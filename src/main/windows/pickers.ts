import type { HistoryPickerEntry, PickerCommand, PickerKey } from '../../shared/popups/payloads.ts'
import type { Point, Size } from '../../shared/popups/placement.ts'
import { getLogger } from '../system/logger.ts'
import { definePopup, type Popup, placePopupNearCursor } from './popup.ts'
import { getPopupI18nStrings } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'

export type PickerKind = 'history' | 'command'

/** The page needs this long to fade out. */
const FADE_MS = 150
const ROW_HEIGHT = 40
/** Title and hint rows with the panel's insets and borders. */
const FRAME_HEIGHT = 78
const EMPTY_HEIGHT = 56

const log = getLogger('WindowManager')

let reportLostPicker: (kind: PickerKind) => void = () => {}

/** Tells of a picker whose page or window is gone, so that nothing goes on waiting for its choice. */
export function onPickerLost(listener: (kind: PickerKind) => void): void {
  reportLostPicker = listener
}

function definePicker(kind: PickerKind, sizeFor: (items: number) => Size) {
  let hideTimer: NodeJS.Timeout | undefined
  let isFadingOut = false
  const popup = definePopup(() => ({ name: `${kind}-popup`, bounds: sizeFor(0) }), {
    onCreated: () => log.info(`The ${kind} picker was created`),
    onPageGone: () => reportLostPicker(kind),
    onClosed() {
      clearTimeout(hideTimer)
      reportLostPicker(kind)
    },
  })
  /** The hotkey pressed while it fades out asks for it again. */
  const isVisible = () => popup.isVisible() && !isFadingOut
  return {
    isVisible,
    show(items: number, sendItems: (popup: Popup) => void): void {
      clearTimeout(hideTimer)
      isFadingOut = false
      const window = popup.open()
      placePopupNearCursor(window, sizeFor(items))
      sendItems(popup)
      presentPopup(window)
      popup.send(`${kind}:show`, {})
    },
    hide(): void {
      clearTimeout(hideTimer)
      isFadingOut = true
      popup.send(`${kind}:hide`, {})
      hideTimer = popup.peek() && setTimeout(() => popup.peek()?.hide(), FADE_MS)
    },
    sendKey(key: PickerKey): void {
      if (isVisible()) popup.send(`${kind}:keyEvent`, { key })
    },
    /** Takes device-independent pixels. */
    containsPoint(point: Point): boolean {
      const bounds = popup.peek()?.getBounds()
      if (!bounds) return false
      const { x, y, width, height } = bounds
      return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
    },
  }
}

function pickerSize(width: number, highest: number, items: number, fixedRows = 0): Size {
  const body = items === 0 ? EMPTY_HEIGHT : items * ROW_HEIGHT
  return { width, height: Math.min(FRAME_HEIGHT + fixedRows * ROW_HEIGHT + body, highest) }
}

export const historyPicker = definePicker('history', (entries) => pickerSize(380, 500, entries))
/** Its first row, "no command", is always there. */
export const commandPicker = definePicker('command', (commands) => pickerSize(340, 420, commands, 1))

export function showHistoryPicker(entries: HistoryPickerEntry[]): void {
  historyPicker.show(entries.length, (popup) =>
    popup.send('history:showItems', { entries, _i18n: getPopupI18nStrings() }),
  )
}

export function showCommandPicker(commands: PickerCommand[], activeId: string | null): void {
  commandPicker.show(commands.length, (popup) =>
    popup.send('command:showItems', { commands, activeId, _i18n: getPopupI18nStrings() }),
  )
}
