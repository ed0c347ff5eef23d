import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { PasteSource } from '../system/synthetic-keys.ts'
import type { PressOptions } from '../system/x11/keys.ts'
import type { PasteWatch } from '../system/x11/paste-watch.ts'
import {
  applyClipboardRestore,
  type ClipboardPort,
  captureClipboard,
  planClipboardRestore,
} from './clipboard-snapshot.ts'
import { endOfLine, type FieldEditor } from './field-editor.ts'
import type { FocusedPlace } from './focused-place.ts'
import { requireFocus, type TextInsertPorts } from './insert-ports.ts'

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

/** Prepares a replacement at the last moment; answers what is left to delete. */
export type MakeRoom = () => Promise<Room>

interface Room extends PressOptions {
  deleteCount: number
  /** What is to go is selected, and the user's keys wait until the text has come in its place. False if it wasn't seen there. */
  deliver?: () => Promise<boolean>
}

interface Look {
  isShown: boolean
  isOver: boolean
}

interface Paste {
  target: number | null
  source: PasteSource
  place: FocusedPlace
  makeRoom: MakeRoom
  onBorrowed(): void
  onGivenBack(): void
}

/**
 * Borrows the clipboard for one paste. Answers false, with nothing done, where what is on it could not be put
 * back.
 */
export async function pasteText(
  text: string,
  { target, source, place, makeRoom, onBorrowed, onGivenBack }: Paste,
  ports: TextInsertPorts,
): Promise<boolean> {
  requireFocus(ports, target)
  const { keyboard, wait } = ports
  const clipboard = ports.clipboard(source)
  const editor = place === 'field' && source === 'clipboard' ? ports.fieldEditor() : null
  const [held, hasSelection] = await Promise.all([captureClipboard(clipboard), editor?.noteSelection()])
  const plan = planClipboardRestore(held)
  if (plan.kind === 'unrestorable') {
    log.info(`Clipboard cannot be restored (formats=${plan.formats.join(',') || '?'}); typing instead`)
    return false
  }
  onBorrowed()
  const restoreSelection = async () => {
    // What is not given up yet can't be restored.
    await ports.caughtUp()
    await editor?.restoreSelection()
  }
  /** What the user copied in the meantime stays. */
  const giveBack = async () => {
    if (!(await isOurs(clipboard, text))) {
      log.debug('Clipboard changed during insert; skipping restore')
      return
    }
    // Still, where a key came in between and the next paste is to take its place; or already, by a quick user.
    const isSelected = await editor?.noteSelection()
    const takenOver = ports.followTakeover(source)
    if (await applyClipboardRestore(clipboard, plan)) onGivenBack()
    else log.warn('Clipboard snapshot is not restorable; left as is')
    // Or it would fall into the next paste.
    await takenOver()
    if (isSelected) await restoreSelection()
  }
  let watch: PasteWatch | null = null
  let mayStillPaste = false
  let look: Look | undefined
  try {
    const takenOver = ports.followTakeover(source)
    const offer = await ports.offerText(text)
    if (!offer) await clipboard.writePassing(text)
    const waiting = wait(BEFORE_PASTE_MS)
    watch = offer ?? ports.watchPaste(target, source)
    await waiting
    await takenOver()
    if (hasSelection) await restoreSelection()
    requireFocus(ports, target)
    const { deleteCount, deliver, ...options } = await makeRoom()
    const letUserType = () => {
      if (options.keepsUserWaiting) void wait(AFTER_FETCH_MS).then(() => keyboard.letUserType?.())
    }
    watch?.keysSent(letUserType)
    // With the deletion: a key that the user types between the two would land in front of the text.
    const isSeen = await deliver?.()
    if (!deliver) await keyboard.paste(source, deleteCount, options)
    log.debug('Paste keys sent')
    if (!watch) letUserType()
    else if (editor && !deliver) look = lookFor(text, editor, wait)
    const outcome = isSeen ? 'pasted' : await outcomeOf(watch, { isOffer: offer !== null, place, look }, ports)
    mayStillPaste = outcome === 'hangs' || outcome === 'waits'
    // It has marks that are good only for a moment.
    if (mayStillPaste && (await isOurs(clipboard, text))) await clipboard.writeText(text)
    if (outcome !== 'pasted') throw NOT_PASTED[outcome]()
    await giveBack()
  } catch (thrown) {
    // An application that wakes up pastes what it finds then, which must not be the user's old clipboard.
    if (!mayStillPaste) {
      await giveBack().catch((failure) =>
        log.warn(`Failed to restore clipboard after insert error: ${causeOf(failure)}`),
      )
    }
    throw thrown
  } finally {
    if (look) look.isOver = true
    watch?.close()
  }
  return true
}

/** A field that shows the text has it for good, whatever its program still asks the clipboard. */
function lookFor(text: string, editor: FieldEditor, wait: TextInsertPorts['wait']): Look | undefined {
  const end = endOfLine(text)
  const look = { isShown: false, isOver: end === '' }
  const keepLooking = async () => {
    while (!look.isShown && !look.isOver) {
      // Asked at once, the program would have to answer before it gets the text.
      await wait(LOOK_EVERY_MS)
      look.isShown = await editor.shows(end)
    }
  }
  void keepLooking()
  return end ? look : undefined
}

async function outcomeOf(
  watch: PasteWatch | null,
  { isOffer, place, look }: { isOffer: boolean; place: FocusedPlace; look: Look | undefined },
  ports: TextInsertPorts,
): Promise<'pasted' | keyof typeof NOT_PASTED> {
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

const NOT_PASTED = {
  refuses: notTaken,
  waits: notTaken,
  hangs: () =>
    new VyraError(ErrorCode.TextInsertTargetAppNotResponding, 'Text insert failed: the application hangs').because(
      'error.insertionHangs',
    ),
}

async function isOurs(clipboard: ClipboardPort, text: string): Promise<boolean> {
  // Some systems give line breaks back in their own form.
  return withLineFeeds(await clipboard.readText()) === withLineFeeds(text)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}
