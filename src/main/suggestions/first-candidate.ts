import { HANGUL_ANY, HANGUL_SYLLABLE } from '../../shared/hangul/jamo.ts'
import type { CategoryLogger } from '../system/logger.ts'
import type { ParsedSuggestion, SuggestionModelRequest } from './model-request.ts'

/** Asks the model, and answers its raw text; `onPartial` hears what to show of it meanwhile. */
export type StreamModel = (
  request: SuggestionModelRequest,
  model: string,
  temperature: number,
  signal: AbortSignal,
  onPartial?: (text: string) => void,
) => Promise<string>

interface FirstCandidateRun {
  request: SuggestionModelRequest
  model: string
  initialTemperature: number
  retryTemperature: number
  signal: AbortSignal
  stream: StreamModel
  onPartial(text: string): void
  diagnostics: { appName: string | null; prefix: string; composing: boolean }
  logger: CategoryLogger
  /** What was shown of the first answer is void. */
  onRetry(): void
}

export interface FirstCandidateAttemptResult {
  parsed: ParsedSuggestion
  /** The request with the blank gave the answer: the next ones do well to use it too. */
  spacedPreferred: boolean
  attempts: number
}

/** Asks twice at most: again with a blank after an empty answer, or more freely after an invented fact. */
export async function runFirstCandidateAttempts(run: FirstCandidateRun): Promise<FirstCandidateAttemptResult> {
  const { model, signal, logger: log } = run
  let { request, initialTemperature: temperature } = run
  let parsed: ParsedSuggestion = { candidate: null, rejected: 'empty' }
  let attempts = 0
  while (attempts < 2) {
    attempts += 1
    const raw = await run.stream(request, model, temperature, signal, run.onPartial)
    if (signal.aborted) break
    parsed = request.parse(raw)
    if (parsed.candidate) break
    const isEmpty = raw.trim() === ''
    const isSpaced = request !== run.request
    log.debug(`제안 정제 실패: ${describeRawOutput(raw)}`)
    if (isEmpty) {
      const { appName, prefix, composing } = run.diagnostics
      log.debug(
        `제안 빈 출력 조건: app=${appName ?? '-'} end=${describePrefixEnd(prefix)} comp=${composing} spaced=${isSpaced}`,
      )
    }
    if (attempts === 2) break
    if (isEmpty && request.spaced) {
      log.debug('제안 빈 출력 — prefill 끝에 공백을 붙여 다시 뽑는다')
      request = request.spaced
    } else if (parsed.rejected?.startsWith('unsupported-facts')) {
      // The reason names what the model wrote, which goes into no log.
      log.info('제안 후보 버림 (unsupported-facts) — 한 번 더 뽑는다')
      temperature = run.retryTemperature
    } else break
    run.onRetry()
  }
  return { parsed, spacedPreferred: request !== run.request, attempts }
}

/** What an answer looks like, without its words. */
function describeRawOutput(raw: string): string {
  const [first = ''] = raw
  const kind =
    first === ''
      ? 'empty'
      : /[\n\r]/.test(first)
        ? 'newline'
        : /\s/.test(first)
          ? 'space'
          : /[\p{L}\p{N}]/u.test(first)
            ? 'letter'
            : 'symbol'
  return `len=${raw.length} first=${kind} lines=${raw.split('\n').length}`
}

const PREFIX_ENDS: readonly [kind: string, pattern: RegExp][] = [
  ['space', /\s/],
  ['hangul', HANGUL_SYLLABLE],
  ['jamo', HANGUL_ANY],
  ['sentence-end', /[.!?。！？…~]/],
  ['comma', /[,;:]/],
  ['ascii', /[A-Za-z0-9]/],
]

function describePrefixEnd(prefix: string): string {
  const last = prefix.at(-1)
  if (last === undefined) return 'empty'
  return PREFIX_ENDS.find(([, pattern]) => pattern.test(last))?.[0] ?? 'other'
}
