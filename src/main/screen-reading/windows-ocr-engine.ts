import { execFile } from 'node:child_process'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { parseOcrEngineOutput } from '../../shared/screen-reading/recognised-text.ts'
import { powershellPath } from '../system/powershell.ts'
import { OCR_SCRIPT } from './ocr-script.ts'
import { recognitionFailure } from './recognition-failure.ts'
import type { OcrEnginePort } from './screen-ocr-ports.ts'

/** What the recogniser of Windows takes. */
const WINDOWS_OCR_MAX_DIMENSION = 10_000
const ENGINE_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 33_554_432

/** Runs the recognition with these variables added to the environment; answers what it printed. */
type OcrRunner = (extraEnvironment: Record<string, string>, signal?: AbortSignal) => Promise<string>

/** Runs one short-lived program within the limits that hold for every recognition. */
export function runRecogniser(
  program: string,
  values: string[],
  extraEnvironment: Record<string, string>,
  signal?: AbortSignal,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = {
      encoding: 'utf8',
      env: { ...process.env, ...extraEnvironment },
      maxBuffer: MAX_OUTPUT_BYTES,
      signal,
      timeout: ENGINE_TIMEOUT_MS,
      windowsHide: true,
    } as const
    const { stdin } = execFile(program, values, options, (error, output) => {
      if (!error) return resolve(output)
      if (signal?.aborted) return reject(error)
      // The error's own text repeats the whole command line.
      const ending = error.code ?? error.signal
      reject(new Error(error.killed ? `stopped at its time or output limit (${ending})` : `ended with ${ending}`))
    })
    stdin?.end()
  })
}

const runPowerShell: OcrRunner = (extraEnvironment, signal) => {
  const values = ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encodeCommand(OCR_SCRIPT)]
  return runRecogniser(powershellPath(), values, extraEnvironment, signal)
}

export function encodeCommand(script: string): string {
  return Buffer.from(script, 'utf16le').toString('base64')
}

/** The recogniser built into Windows. Nothing is downloaded, and no picture leaves the machine. */
export function createWindowsOcrEngine({
  platform = process.platform,
  run = runPowerShell,
}: {
  platform?: string
  run?: OcrRunner
} = {}): OcrEnginePort {
  const isSupported = () => platform === 'win32'
  return {
    maxDimension: WINDOWS_OCR_MAX_DIMENSION,
    isSupported,
    async listLanguages() {
      if (!isSupported()) return []
      const { languages } = await ask(run, { VYRA_OCR_MODE: 'languages' })
      const tags = Array.isArray(languages) ? languages : [languages]
      return tags.filter((tag): tag is string => typeof tag === 'string' && tag !== '')
    },
    async recognize({ imagePath, language, scale, signal }) {
      if (!isSupported()) {
        throw new VyraError(ErrorCode.ScreenOcrUnavailable, `Screen OCR is not available on ${platform}`)
      }
      const variables = {
        VYRA_OCR_MODE: 'recognize',
        VYRA_OCR_IMAGE: imagePath,
        VYRA_OCR_LANG: language,
        VYRA_OCR_SCALE: String(scale),
      }
      const result = parseOcrEngineOutput(normalizeSingletons(await ask(run, variables, signal)))
      if (!result) throw recognitionFailure('OCR engine output has an unexpected shape')
      return result
    },
  }
}

async function ask(run: OcrRunner, variables: Record<string, string>, signal?: AbortSignal) {
  const printed = await run(variables, signal).catch((thrown: unknown) => {
    if (signal?.aborted) throw thrown
    throw recognitionFailure(`OCR engine process failed: ${causeOf(thrown)}`).because('error.powershell')
  })
  const output = parseJsonOutput(printed)
  // Where scripts are restricted, they can't even say so.
  if (!isRecord(output)) {
    throw recognitionFailure('OCR engine returned no parsable output').because('error.powershell')
  }
  const { error, message } = output
  if (error === 'no-language') {
    throw new VyraError(ErrorCode.ScreenOcrUnavailable, 'No Windows OCR language is installed')
  }
  if (typeof error === 'string') {
    throw recognitionFailure(`OCR engine error: ${typeof message === 'string' ? message : error}`)
  }
  return output
}

/** PowerShell may print warnings around the object. */
function parseJsonOutput(printed: string): unknown {
  return parseJsonOrNull(printed.slice(printed.indexOf('{'), printed.lastIndexOf('}') + 1))
}

const asList = (value: unknown) => (isRecord(value) ? [value] : value)

/** PowerShell 5.1 writes a list of one as the one. */
function normalizeSingletons(output: Record<string, unknown>): Record<string, unknown> {
  const lines = asList(output.lines)
  if (!Array.isArray(lines)) return output
  return { ...output, lines: lines.map((line) => (isRecord(line) ? { ...line, words: asList(line.words) } : line)) }
}
