import type { Point, Rectangle } from '../../../shared/popups/placement.ts'
import { wordsInRect } from '../../../shared/screen-reading/recognised-text.ts'
import {
  flowSelection,
  lineSelection,
  nearestWordIndex,
  rectFromPoints,
  wordAtPoint,
} from '../../../shared/screen-reading/text-selection.ts'
import { element } from '../page.ts'
import { capture, lengthOnPicture, toPicture } from './capture.ts'
import { closeResult } from './result-panel.ts'
import { drawSelection, render, showWordCursor } from './view.ts'

/** In the window's pixels: a shorter drag is a click. */
const CLICK_SLOP = 4
const WORD_HIT_MARGIN = 3

type Drag = { hasMoved: boolean } & (
  | { kind: 'flow' }
  | { kind: 'rect'; startInWindow: Point; start: Point; area: Rectangle | undefined }
)

let drag: Drag | undefined

export function endDrag(): void {
  drag = undefined
  document.body.classList.remove('is-dragging')
}

export function selectAll(words: number[]): void {
  capture.anchor = undefined
  capture.region = undefined
  capture.selection = words
  render()
}

function wordUnder(point: Point): number | undefined {
  if (capture.mode !== 'text' || !capture.result) return undefined
  return wordAtPoint(capture.result, toPicture(point), lengthOnPicture(WORD_HIT_MARGIN)) ?? undefined
}

function press({ x, y, button, detail: presses, shiftKey }: MouseEvent): void {
  if (button !== 0 || !capture.sessionId) return
  closeResult()
  const word = wordUnder({ x, y })
  if (word === undefined) {
    drag = { kind: 'rect', hasMoved: false, startInWindow: { x, y }, start: toPicture({ x, y }), area: undefined }
    return
  }
  capture.region = undefined
  if (shiftKey && capture.anchor !== undefined) {
    capture.selection = flowSelection(capture.anchor, word)
    drag = { kind: 'flow', hasMoved: false }
  } else {
    capture.anchor = word
    const isLine = presses >= 3 && capture.result
    capture.selection = isLine ? lineSelection(isLine, word) : [word]
    if (presses < 2) drag = { kind: 'flow', hasMoved: false }
  }
  render()
}

function move({ x, y, buttons }: MouseEvent): void {
  if (!drag) {
    showWordCursor(wordUnder({ x, y }) !== undefined)
    return
  }
  if ((buttons & 1) === 0) {
    // The button went up where the page couldn't hear it.
    release()
    return
  }
  if (drag.kind === 'flow') extendFlow({ x, y })
  else if (!extendArea(drag, { x, y })) return
  drag.hasMoved = true
  document.body.classList.add('is-dragging')
  drawSelection(drag.kind === 'rect' ? drag.area : undefined)
}

function extendFlow(point: Point): void {
  const { result, anchor } = capture
  const focus = result && nearestWordIndex(result, toPicture(point))
  if (anchor !== undefined && typeof focus === 'number') capture.selection = flowSelection(anchor, focus)
}

function extendArea(ofArea: Extract<Drag, { kind: 'rect' }>, { x, y }: Point): boolean {
  const { startInWindow, start, hasMoved } = ofArea
  const distance = Math.max(Math.abs(x - startInWindow.x), Math.abs(y - startInWindow.y))
  if (!hasMoved && distance < CLICK_SLOP) return false
  ofArea.area = rectFromPoints(start, toPicture({ x, y }))
  capture.selection = capture.result ? wordsInRect(capture.result, ofArea.area) : []
  return true
}

function release(): void {
  if (!drag) return
  if (drag.kind === 'rect') {
    capture.anchor = undefined
    capture.region = drag.area
    // The text may have arrived since the last move.
    capture.selection = drag.area && capture.result ? wordsInRect(capture.result, drag.area) : []
  }
  endDrag()
  render()
}

export function watchPointer(): void {
  element('stage').addEventListener('mousedown', press)
  addEventListener('mousemove', move)
  addEventListener('mouseup', ({ button }) => {
    if (button === 0) release()
  })
  addEventListener('contextmenu', (event) => event.preventDefault())
}
