import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { PasteSource } from '../system/synthetic-keys.ts'
import type { PasteWatch } from '../system/x11/paste-watch.ts'
import {
  applyClipboardRestore,
  type ClipboardPort,
  captureClipboard,
  planClipboardRestore,
} from './clipboard-snapshot.ts'
import { endOfLine, type FieldEditor } from './field-editor.ts'
import type { FocusedPlace } from './focused-place.ts'
import type { TextInsertPorts } from './insert-ports.ts'

const log = getLogger('TextInsertService')

export const BEFORE_PASTE_MS = 20
const BEFORE_RESTORE_MS = 250
/** Until the text is there. */
const AFTER_FETCH_MS = 30
/** Once a clipboard manager has fetched the text, Windows tells of nobody else who does. */
const UNSEEN_FETCH_MS = 750
/** For a program that reads its input, but is too busy to paste. */
const PASTE_PATIENCE_MS = 5000
/** For a page that shows no field, and may still take the text by itself. */
const PAGE_PATIENCE_MS = 1000
const LOOK_EVERY_MS = 50

interface Look {
  isShown: boolean
  isOver: boolean
}

interface Paste {
  target: number | null
  source: PasteSource
  place: FocusedPlace
}

/** The clipboard for one paste. Its steps are taken in the order in which they stand here. */
export interface BorrowedClipboard {
  source: PasteSource
  copyText(): Promise<void>
  /** Right before the application is told to paste: whoever fetches the text from here on does so for that. */
  expectPaste(): void
  /** Lets the user type on once the application has the text. Throws where it doesn't take it. */
  untilPasted(): Promise<void>
  /** In any case, also after a failure. False where our text, or what the user has copied since, has to stay. */
  giveBack(): Promise<boolean>
}

/** Null where what is on it could not be put back. */
export async function borrowClipboard(
  text: string,
  { target, source, place }: Paste,
  ports: TextInsertPorts,
): Promise<BorrowedClipboard | null> {
  const { keyboard, wait } = ports
  const clipboard = ports.clipboard(source)
  const editor = place === 'field' && source === 'clipboard' ? ports.fieldEditor() : null
  const [held, hasSelection] = await Promise.all([captureClipboard(clipboard), editor?.noteSelection()])
  const plan = planClipboardRestore(held)
  if (plan.kind === 'unrestorable') {
    log.info(`Clipboard cannot be restored (formats=${plan.formats.join(',') || '?'}); typing instead`)
    return null
  }
  let offer: PasteWatch | null = null
  let watch: PasteWatch | null = null
  let fetched: Promise<void> | undefined
  let look: Look | undefined
  let mayStillPaste = false

  const letUserType = async () => {
    if (!keyboard.letUserType) return
    await fetched
    await wait(AFTER_FETCH_MS)
    keyboard.letUserType()
  }

  return {
    source,
    async copyText() {
      const takenOver = ports.followTakeover(source)
      offer = await ports.offerText(text)
      if (!offer) await clipboard.writePassing(text)
      const waiting = wait(BEFORE_PASTE_MS)
      watch = offer ?? ports.watchPaste(target, source)
      await waiting
      await takenOver()
      if (!hasSelection) return
      // What is not given up yet can't be restored.
      await ports.caughtUp()
      await editor?.restoreSelection()
    },
    expectPaste() {
      fetched = watch?.keysSent()
    },
    async untilPasted() {
      log.debug('Paste keys sent')
      void letUserType()
      if (watch && editor) look = lookFor(text, editor, wait)
      const outcome = await outcomeOf(watch, { isOffer: offer !== null, place, look }, ports)
      if (outcome === 'pasted') return
      // An application that wakes up pastes what it finds then, which must not be the user's old clipboard.
      mayStillPaste = outcome !== 'refuses'
      // It has marks that are good only for a moment.
      if (mayStillPaste && (await isOurs(clipboard, text))) await clipboard.writeText(text)
      throw outcome === 'hangs' ? hangs() : notTaken()
    },
    async giveBack() {
      if (look) look.isOver = true
      watch?.close()
      if (mayStillPaste) return false
      // What the user copied in the meantime stays.
      if (!(await isOurs(clipboard, text))) {
        log.debug('Clipboard changed during insert; skipping restore')
        return false
      }
      const takenOver = ports.followTakeover(source)
      await applyClipboardRestore(clipboard, plan)
      // Or it would fall into the next paste.
      await takenOver()
      return true
    },
  }
}

/** A field that shows the text has it for good, whatever its program still asks the clipboard. */
function lookFor(text: string, editor: FieldEditor, wait: TextInsertPorts['wait']): Look | undefined {
  const end = endOfLine(text)
  if (!end) return undefined
  const look = { isShown: false, isOver: false }
  const keepLooking = async () => {
    while (!look.isShown && !look.isOver) {
      // Asked at once, the program would have to answer before it gets the text.
      await wait(LOOK_EVERY_MS)
      look.isShown = await editor.shows(end)
    }
  }
  void keepLooking()
  return look
}

async function outcomeOf(
  watch: PasteWatch | null,
  { isOffer, place, look }: { isOffer: boolean; place: FocusedPlace; look: Look | undefined },
  ports: TextInsertPorts,
): Promise<'pasted' | 'refuses' | 'waits' | 'hangs'> {
  const catchingUp = hasCaughtUp(ports)
  if (!isOffer) {
    if (!(await catchingUp)) return 'hangs'
    if (!watch) return 'pasted'
    const isTaken = await (place === 'page'
      ? watch.isTaken(PAGE_PATIENCE_MS, { hasField: false })
      : watch.isTaken(PASTE_PATIENCE_MS, { hasField: place === 'unknown' ? undefined : true, look }))
    if (isTaken === null) return 'waits'
    return isTaken ? 'pasted' : 'refuses'
  }
  const isTaken = await watch?.isTaken(PASTE_PATIENCE_MS)
  if (isTaken) await ports.wait(BEFORE_RESTORE_MS)
  else if (!(await catchingUp)) return 'hangs'
  else if (isTaken === null) await ports.wait(UNSEEN_FETCH_MS)
  // Windows answers for a program before that has got to its keys.
  return isTaken === false ? 'waits' : 'pasted'
}

/** An application that is busy pastes late, and would find what is restored. False when it hangs. */
async function hasCaughtUp({ caughtUp, wait }: TextInsertPorts): Promise<boolean> {
  let answer: boolean | undefined
  const catchingUp = caughtUp().then(
    (caught) => {
      answer = caught !== false
    },
    () => {
      answer = true
    },
  )
  await wait(BEFORE_RESTORE_MS)
  if (answer === undefined) {
    await catchingUp
    await wait(BEFORE_RESTORE_MS)
  }
  return answer === true
}

export const notTaken = () =>
  new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: the application did not take the text')

const hangs = () =>
  new VyraError(ErrorCode.TextInsertTargetAppNotResponding, 'Text insert failed: the application hangs').because(
    'error.insertionHangs',
  )

async function isOurs(clipboard: ClipboardPort, text: string): Promise<boolean> {
  // Some systems give line breaks back in their own form.
  return withLineFeeds(await clipboard.readText()) === withLineFeeds(text)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}
