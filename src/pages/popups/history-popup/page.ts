/*
 * Fills the picker with earlier dictations and their ages, and sends back the chosen one or the
 * dismissal.
 */
import type { HistoryPickerEntry } from '../../../shared/popups/payloads.ts'
import { hear, make, send } from '../page.ts'
import { digitOf, fadeIn, fadeOut, type PickerRow, pressKey, showRows } from '../picker.ts'
import { relativeTime } from './relative-time.ts'

hear('history:showItems', ({ entries, _i18n: texts = {} }) => {
  // Read once, so that all rows measure their age from the same moment.
  const now = Date.now()
  const rowOf = (entry: HistoryPickerEntry, index: number): PickerRow => {
    // An empty polished text also falls back to the original. The row shows the same text that is
    // sent when it is chosen.
    const text = entry.polishedText || entry.originalText || ''
    return {
      digit: digitOf(index + 1),
      text,
      end: make('time', 'time', relativeTime(entry.createdAt, now, texts)),
      choose: () => send('history:itemSelected', { id: entry.id, text }),
    }
  }
  showRows(
    entries.map(rowOf),
    {
      title: texts.historyTitle,
      choose: texts.hintPaste,
      ...(entries.length === 0 && { empty: texts.historyEmpty ?? '' }),
    },
    texts,
  )
})
hear('history:show', fadeIn)
hear('history:hide', fadeOut)
hear('history:keyEvent', ({ key }) => pressKey(key, () => send('history:popupDismissed', {})))
