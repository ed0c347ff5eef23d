import type { TextAround } from '../../shared/dictation/joined-text.ts'
import { isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { readOwnField } from '../insertion/own-field.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'

/** Longer than most fields take to answer, and too short to be noticed. */
const PATIENCE_MS = 250

interface FieldAround extends TextAround {
  isPassword: boolean
}

let ahead: TypedContext | null = null
let written = { text: '', inputRevision: -1 }

/** Some fields are slow: they are asked while the speech is being recognised. */
export async function readTextAhead(): Promise<void> {
  ahead = null
  ahead = await readField()
}

/** The next dictation may go on from it where no field can be read. */
export function noteWritten(text: string): void {
  written = { text, inputRevision: getInputTelemetryService().inputRevision }
}

/** What a dictated text comes between; empty where that isn't known, or isn't for sentences. */
export async function textAroundCaret(): Promise<FieldAround> {
  const own = await readOwnField()
  if (own) return own
  const field = (await withTimeLimit(readField(), PATIENCE_MS, () => null)) ?? textReadAhead()
  const isPassword = field?.isPassword ?? (await isPasswordFocused())
  const unknown = { isPassword, before: '', after: '' }
  if (isPassword || field?.isForCodes || (field?.hasSelection && !field.selectedText)) return unknown
  const isReadable = field?.isEditable && field.caretOffset !== null && !field.terminalMode
  // Code editors may show an empty field whatever is in it.
  if (!isReadable || field.fullText === '') return { ...unknown, before: writtenJustNow() }
  const { fullText, prefix, selectedText: selected = '' } = field
  // The caret is at either end of it.
  const start = [prefix.length, prefix.length - selected.length].find((place) => fullText.startsWith(selected, place))
  if (start === undefined) return unknown
  return { isPassword, before: fullText.slice(0, start), selected, after: fullText.slice(start + selected.length) }
}

/**
 * Whether a text that is ready now comes into a password field, and nobody may keep it or show it to a model. This is
 * asked also where nothing of what is typed may be read.
 */
export async function isPasswordFocused(): Promise<boolean> {
  const own = await readOwnField()
  if (own) return own.isPassword
  const field = textReadAhead() ?? (await withTimeLimit(getUiaContextService().getSnapshot(), PATIENCE_MS, () => null))
  return field?.isPassword === true
}

/** Null where the field can't tell: code editors keep their text from others, and show them an empty field. */
export async function isTextSelected(): Promise<boolean | null> {
  const own = await readOwnField()
  if (own) return own.hasSelection
  const field = await withTimeLimit(readField(), PATIENCE_MS, () => null)
  if (!field?.isEditable || field.terminalMode) return null
  if (field.hasSelection) return true
  return field.fullText === '' || isTerminalOrDeveloperSurface(field.appName) ? null : false
}

const readField = () =>
  getInputTelemetryService()
    .readField()
    .catch(() => null)

function writtenJustNow(): string {
  const { isRunning, inputRevision } = getInputTelemetryService()
  return isRunning && written.inputRevision === inputRevision ? written.text : ''
}

/** Unless anything was typed or clicked since. */
function textReadAhead(): TypedContext | null {
  return ahead?.inputRevision === getInputTelemetryService().inputRevision ? ahead : null
}
