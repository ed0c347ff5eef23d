import { causeOf } from '../../shared/errors.ts'
import type { SuggestionCorrection } from '../../shared/popups/payloads.ts'
import { toSuggestionCorrectionFromPlan } from '../../shared/suggestions/correction.ts'
import { SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'
import { SENTENCE_END } from '../../shared/typing/text/characters.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypoProposer } from '../correction/typo-correction-service.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { LOCAL_LLM_KEEP_ALIVE } from '../language/model-residency.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import type { StreamModel } from './first-candidate.ts'
import { buildSuggestionModelRequest, type ModelRequestInput, type SuggestionModelRequest } from './model-request.ts'
import { BELIEVED_WARM_MS, type ModelWarmTracker } from './model-warmth.ts'
import { readPolicyConfig } from './suggestion-settings.ts'

const MAX_RAW_OUTPUT_CHARS = 1200
/** The first sentence or line is complete, and the next one has begun. */
const FIRST_SENTENCE_DONE = new RegExp(`\\S[\\s\\S]*?(?:${SENTENCE_END}["'”’)\\]]*\\s+\\S|\\n\\s*\\S)`, 'u')

const log = getLogger('SuggestionService')

/** The local model as suggestions use it, with the search for typos in what it is to go on with. */
export class SuggestionModel {
  typoProposer: TypoProposer | null = null
  readonly #warmth: ModelWarmTracker

  constructor(warmth: ModelWarmTracker) {
    this.#warmth = warmth
  }

  async proposeCorrection(
    context: TypedContext,
    signal: AbortSignal,
    thorough = false,
  ): Promise<SuggestionCorrection | null> {
    try {
      const plan = await this.typoProposer?.propose(context, signal, { thorough })
      return toSuggestionCorrectionFromPlan(context.prefix, plan ?? null)
    } catch (thrown) {
      log.debug(`제안용 오타 교정 실패 — 교정 없이 제안한다: ${causeOf(thrown)}`)
      return null
    }
  }

  buildRequest(input: Omit<ModelRequestInput, 'maxChars' | 'recentWrites'>): SuggestionModelRequest {
    const { windowHandle, appName, windowTitle } = input.context
    const recentWrites = getInputTelemetryService()
      .listRecentWrites({ windowHandle, appName, windowTitle })
      .map(({ text }) => text)
    return buildSuggestionModelRequest({ ...input, maxChars: readPolicyConfig().maxChars, recentWrites })
  }

  /** Reads an answer no further than a suggestion reaches. */
  readonly stream: StreamModel = async (request, model, temperature, signal, onPartial) => {
    const pieces = getLocalLLMService().streamGenerate(request.prompt, {
      model,
      ...(request.systemPrompt === undefined ? { raw: true } : { systemPrompt: request.systemPrompt }),
      stop: request.stop,
      temperature,
      maxTokens: SUGGESTION_DEFAULTS.maxOutputTokens,
      signal,
      keepAlive: LOCAL_LLM_KEEP_ALIVE,
    })
    let raw = ''
    for await (const piece of pieces) {
      if (signal.aborted) break
      raw += piece
      this.#warmth.noteWarm(model, steadyNow() + BELIEVED_WARM_MS)
      onPartial?.(request.partial(raw))
      if (raw.length >= MAX_RAW_OUTPUT_CHARS || FIRST_SENTENCE_DONE.test(raw)) break
    }
    return raw
  }
}

/** Ends the wait with the signal, also when the work doesn't look at it. */
export async function untilAborted<Answer>(work: Promise<Answer>, signal: AbortSignal): Promise<Answer> {
  signal.throwIfAborted()
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const end = () => reject(signal.reason)
  signal.addEventListener('abort', end, { once: true })
  try {
    return await Promise.race([work, aborted])
  } finally {
    signal.removeEventListener('abort', end)
  }
}
