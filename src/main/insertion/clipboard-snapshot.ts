import { type ClipboardBookmark, ClipboardItem, clipboard } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { PasteSource } from '../system/synthetic-keys.ts'
import {
  hasWindowsClipboardContent,
  isWindowsClipboardPrivate,
  readWindowsPage,
  readWindowsText,
  withWindowsLineBreaks,
  writeWindowsClipboard,
} from '../system/win32/clipboard.ts'
import { clipboardOwnerAnswers } from '../system/x11/clipboard-owner.ts'

const isWindows = process.platform === 'win32'
const isMac = process.platform === 'darwin'

export type ClipboardPayload = Blob | ClipboardBookmark

/** Formats are named by their MIME types; a format that can't be read has the payload null. */
export interface ClipboardPort {
  read(): Promise<Map<string, ClipboardPayload | null>>
  readText(): Promise<string>
  /** All formats at once, in place of what was there. */
  write(formats: ReadonlyMap<string, ClipboardPayload>): Promise<void>
  writeText(text: string): Promise<void>
  /** For a moment only: clipboard managers are asked to keep no copy. */
  writePassing(text: string): Promise<void>
  clear(): void | Promise<void>
}

/** What the clipboard held before the program touched it. */
export interface ClipboardSnapshot {
  /** In listing order. */
  formats: string[]
  payloads: ReadonlyMap<string, ClipboardPayload>
  unreadable: string[]
}

export type ClipboardRestorePlan =
  | { kind: 'clear' }
  /** `custom` names the formats that the system may refuse to take back. */
  | { kind: 'write'; payloads: ReadonlyMap<string, ClipboardPayload>; custom: string[] }
  | { kind: 'unrestorable'; formats: string[] }

const FILES = 'text/uri-list'
/** A Mac keeps what was last searched for beside the clipboard, and the shell lists it as a part of it. */
const SEARCHED = 'electron application/findtext'
/** Further names of a text, which the system gives it by itself, and what X programs ask each other about a copy. */
const ECHO =
  /;format="(UTF8_STRING|STRING|TEXT|COMPOUND_TEXT|text\/plain.*|TARGETS|MULTIPLE|TIMESTAMP|SAVE_TARGETS|DELETE|NSStringPboardType|public\.utf16-.*|com\.apple\.traditional-mac-plain-text|CorePasteboardFlavorType.*|dyn\..*)"$/
/** Password managers and others set it, on a Mac and on Linux, so that nobody keeps what they copied. */
const PRIVATE_MARK = /org\.nspasteboard\.(Concealed|Transient)Type|x-kde-passwordManagerHint/
const PASSING_MARK = isMac ? 'org.nspasteboard.TransientType' : 'x-kde-passwordManagerHint'
/** Windows' own format for a page, which goes back as it is. */
const WINDOWS_PAGE = 'electron application/osclipboard;format="HTML Format"'
const STANDARD_FORMATS: ReadonlySet<string> = new Set([
  'text/html',
  WINDOWS_PAGE.toLowerCase(),
  'text/rtf',
  'image/png',
  'image/bmp',
  'image/jpeg',
])

function isStandardClipboardFormat(format: string): boolean {
  const name = format.toLowerCase()
  return name.startsWith('text/plain') || STANDARD_FORMATS.has(name)
}

export async function captureClipboard(port: ClipboardPort): Promise<ClipboardSnapshot> {
  let listed: Map<string, ClipboardPayload | null>
  try {
    listed = await port.read()
  } catch {
    return { formats: [], payloads: new Map(), unreadable: ['<unknown>'] }
  }
  const named = [...listed].filter(([format]) => format !== '')
  const readable = named.filter((entry): entry is [string, ClipboardPayload] => hasContent(entry[1]))
  return {
    formats: named.map(([format]) => format),
    payloads: new Map(readable),
    unreadable: named
      // An empty text or image is nothing; one that the system doesn't hand over may be anything.
      .filter(([format, payload]) => payload === null || (!hasContent(payload) && !isStandardClipboardFormat(format)))
      .map(([format]) => format),
  }
}

/**
 * Text and images can be put back beside custom formats. Several custom formats alone, as of copied
 * files, are not risked: the caller leaves such a clipboard untouched.
 */
export function planClipboardRestore({ formats, payloads, unreadable }: ClipboardSnapshot): ClipboardRestorePlan {
  const readable = [...payloads.keys()]
  const custom = [...readable.filter((format) => !isStandardClipboardFormat(format)), ...unreadable]
  if (readable.some(isStandardClipboardFormat)) return { kind: 'write', payloads, custom }
  if (custom.length === 0) return { kind: 'clear' }
  if (custom.length === 1 && unreadable.length === 0) return { kind: 'write', payloads, custom: [] }
  return { kind: 'unrestorable', formats }
}

/** False, and nothing written, when the plan can't be carried out. */
export async function applyClipboardRestore(port: ClipboardPort, plan: ClipboardRestorePlan): Promise<boolean> {
  if (plan.kind === 'unrestorable') return false
  if (plan.kind === 'clear') {
    await port.clear()
    return true
  }
  try {
    await port.write(plan.payloads)
  } catch (thrown) {
    const standard = new Map([...plan.payloads].filter(([format]) => isStandardClipboardFormat(format)))
    if (standard.size === 0 || standard.size === plan.payloads.size) throw thrown
    getLogger('TextInsertService').debug(
      `Clipboard formats not restorable alongside text: ${plan.custom.join(', ')} (${causeOf(thrown)})`,
    )
    await port.write(standard)
  }
  return true
}

/** The desktop's clipboard, or on an X display the selection, from which terminals paste. */
export function shellClipboardPort(source: PasteSource = 'clipboard'): ClipboardPort {
  const shell = source === 'selection' ? clipboard.selection : clipboard
  return {
    async read() {
      if (isWindowsClipboardPrivate()) throw new Error('its owner wants no copy of it')
      if (!(await clipboardOwnerAnswers(source))) throw new Error('its owner hangs')
      const [item] = await shell.read()
      const hasText = item?.types.includes('text/plain')
      const types = item?.types.filter((type) => type !== SEARCHED && !(hasText && ECHO.test(type))) ?? []
      if (!item || types.length === 0) return new Map(hasWindowsClipboardContent() ? [['<unlisted>', null]] : [])
      if (types.some((type) => PRIVATE_MARK.test(type))) throw new Error('its owner wants no copy of it')
      // On Windows, whether they were copied or cut stands in a format that the shell doesn't list. On a Mac it writes
      // them so that no program finds them.
      if ((isWindows || isMac) && types.includes(FILES)) throw new Error("files can't be put back as they were")
      const payloads = types.map(
        async (type): Promise<[string, ClipboardPayload | null]> => [type, await item.getType(type).catch(() => null)],
      )
      const formats = new Map(await Promise.all(payloads))
      const page = await readWindowsPage()
      if (page && formats.delete('text/html')) formats.set(WINDOWS_PAGE, new Blob([new Uint8Array(page)]))
      return formats
    },
    readText: () => readWindowsText(() => shell.readText()),
    write: (formats) => writeWindowsClipboard(() => shell.write([new ClipboardItem(Object.fromEntries(formats))])),
    writeText: (text) => writeWindowsClipboard(() => shell.writeText(isWindows ? withWindowsLineBreaks(text) : text)),
    writePassing(text) {
      if (isWindows) return this.writeText(text)
      const mark = `electron application/osclipboard;format="${PASSING_MARK}"`
      // The text must be there where the mark is refused.
      return shell
        .write([new ClipboardItem({ 'text/plain': text, [mark]: 'secret' })])
        .catch(() => this.writeText(text))
    },
    clear: () => (isWindows && !hasWindowsClipboardContent() ? undefined : writeWindowsClipboard(() => shell.clear())),
  }
}

function hasContent(payload: ClipboardPayload | null): payload is ClipboardPayload {
  return payload !== null && (!(payload instanceof Blob) || payload.size > 0)
}
