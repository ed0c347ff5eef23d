import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'

/** Longer than a field takes to answer, and too short to be noticed. */
const PATIENCE_MS = 250

/** What a dictated text goes on from; empty where that can't be read, or isn't for sentences. */
export async function textBeforeCaret(): Promise<string> {
  const tooLate = new Promise<null>((resolve) => void setTimeout(resolve, PATIENCE_MS, null).unref())
  const field = await Promise.race([getInputTelemetryService().readField(), tooLate]).catch(() => null)
  if (!field?.isEditable || field.caretOffset === null) return ''
  return field.isPassword || field.isForCodes || field.terminalMode || field.hasSelection ? '' : field.prefix
}
