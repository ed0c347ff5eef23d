/*
 * Passes incoming caption messages on to the overlay's lines and its drag handle. Texts that come
 * with a state change are kept, so later changes may come without them.
 */
import type { CaptionState } from '../../../shared/captions/captions.ts'
import { announce, hear } from '../page.ts'
import { clearLines, configureLines, rewriteLine, showLine, showPartial, showStatus } from './caption-lines.ts'
import { nameHandle } from './drag-handle.ts'

hear('caption:segment', showLine)
hear('caption:delta', showPartial)
hear('caption:segmentUpdated', rewriteLine)
hear('caption:config', configureLines)
hear('caption:hide', clearLines)

let loading = ''
let waiting = ''

const ENTER: Record<CaptionState, () => void> = {
  starting() {
    // Must come first, since `showStatus` does nothing while a line is left.
    clearLines()
    showStatus(loading)
    announce(loading)
  },
  active() {
    showStatus(waiting)
    // From here on, what is said aloud would become a caption.
    announce()
  },
  stopping: clearLines,
  inactive: clearLines,
}

hear('caption:stateChanged', ({ state, _i18n }) => {
  if (_i18n) {
    loading = _i18n.captionLoading
    waiting = _i18n.captionWaiting
    nameHandle(_i18n.captionDragHint)
  }
  // An unknown state, or an inherited name such as "toString", runs nothing.
  if (Object.hasOwn(ENTER, state)) ENTER[state]()
})
