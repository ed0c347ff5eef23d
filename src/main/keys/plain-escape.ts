import { app, BrowserWindow } from 'electron'
import { VK } from '../../shared/keys/binding.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'
import { uiohookCodeToVk } from '../system/key-codes.ts'
import { getKeyBindingService } from './key-binding-service.ts'

/** The topmost comes first: an Escape is for one of them alone, or else for whatever has the focus. */
const OWNERS = ['frozen-screen', 'picker', 'dictation', 'suggestions'] as const
type EscapeOwner = (typeof OWNERS)[number]

/** The hook, a shortcut that keeps the key from other programs, and a window of our own may all hear the same press. */
type Way = 'hook' | 'shortcut' | 'window'
/** On a busy machine one hears it so much later than another. */
const LATEST_MS = 500

const takers = new Map<EscapeOwner, () => boolean>()
let press = { at: Number.NEGATIVE_INFINITY, ways: new Set<Way>(), owner: undefined as EscapeOwner | undefined }
let isHearing = false

/** Escape alone can't be a key binding, because every program needs it. `take` answers whether it was for its owner. */
export function onPlainEscape(owner: EscapeOwner, take: () => boolean): () => void {
  takers.set(owner, take)
  if (!isHearing) hear()
  return () => void takers.delete(owner)
}

/** Answers whose it is. */
export function pressEscape(way: Way): EscapeOwner | undefined {
  const now = performance.now()
  const isHeardAgain = now - press.at < LATEST_MS && !press.ways.has(way)
  if (!isHeardAgain) press = { at: now, ways: new Set(), owner: OWNERS.find((owner) => takers.get(owner)?.()) }
  press.ways.add(way)
  return press.owner
}

function hear(): void {
  isHearing = true
  // Held on, the key repeats its press, which still belongs to the same owner.
  let isHeld = false
  onGlobalInput('keydown', ({ keycode, ctrlKey, altKey, shiftKey, metaKey }) => {
    if (uiohookCodeToVk(keycode) !== VK.Escape) return
    if (!isHeld && isPlain(ctrlKey, altKey, shiftKey, metaKey)) pressEscape('hook')
    isHeld = true
  })
  onGlobalInput('keyup', ({ keycode }) => {
    if (uiohookCodeToVk(keycode) === VK.Escape) isHeld = false
  })
  const hearIn = ({ webContents }: BrowserWindow) => {
    // It would also close the dialog that is being dictated into, and its text would be gone.
    webContents.on('before-input-event', (event, { type, key, isAutoRepeat, control, alt, shift, meta }) => {
      if (type !== 'keyDown' || key !== 'Escape' || !isPlain(control, alt, shift, meta)) return
      const owner = isAutoRepeat ? press.owner : pressEscape('window')
      // The frozen screen has the focus, and closes by itself.
      if (owner && (isAutoRepeat || owner !== 'frozen-screen')) event.preventDefault()
    })
  }
  for (const window of BrowserWindow.getAllWindows()) hearIn(window)
  app.on('browser-window-created', (_event, window) => hearIn(window))
}

/** The key that is held to dictate may be a modifier. */
function isPlain(...modifiers: (boolean | undefined)[]): boolean {
  return !modifiers.some(Boolean) || getKeyBindingService().isHolding
}
