import { acceptCaptionRefinement } from '../../shared/captions/caption-streaming.ts'
import type { CaptionSegment } from '../../shared/captions/captions.ts'
import { causeOf } from '../../shared/errors.ts'
import { type Instruction, instructionFor } from '../../shared/language/answer-language.ts'
import { SUGGESTION_NO_THINK_PREFIX } from '../language/prompts.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import type { CaptionPorts } from './caption-ports.ts'

/** Older lines stay as they were heard when the model can't keep up with the speaker. */
const REFINE_QUEUE_LIMIT = 3
const REFINE_TIMEOUT_MS = 6000
const PREVIOUS_LINES = 2

const CAPTION_REFINE_PROMPTS: Instruction<Record<'system' | 'before' | 'line', string>> = {
  ko: {
    system:
      '[다듬을 자막]의 띄어쓰기, 문장 부호, 명백히 잘못 들은 단어만 고치세요. 뜻과 말투는 그대로 두고, 고친 한 줄만 쓰세요. 고칠 것이 없으면 그대로 쓰세요.',
    before: '[앞 문맥]',
    line: '[다듬을 자막]',
  },
  en: {
    system:
      'Correct only the punctuation and obviously misheard words of the [Caption]. Keep its language, meaning and tone. Write only the corrected line, or the same line if nothing is wrong.',
    before: '[Before it]',
    line: '[Caption]',
  },
}

const log = getLogger('CaptionService')

interface CaptionLines {
  /** The session's lines in order; none once it isn't running any more. */
  current(): readonly CaptionSegment[]
  replace(line: CaptionSegment, text: string): void
}

/** Lets the local model mend spacing, punctuation and misheard words, one line at a time behind the speaker. */
export class CaptionRefiner {
  readonly #ports: Pick<CaptionPorts, 'glossary' | 'model'>
  readonly #lines: CaptionLines
  #queue: CaptionSegment[] = []
  /** Aborted by a reset; whatever still runs for it then ends without a trace. */
  #run: AbortController | null = null

  constructor(ports: Pick<CaptionPorts, 'glossary' | 'model'>, lines: CaptionLines) {
    this.#ports = ports
    this.#lines = lines
  }

  enqueue(line: CaptionSegment): void {
    if (!configGet('captionRefineEnabled') || !this.#ports.model.isAvailable()) return
    this.#queue = [...this.#queue, line].slice(-REFINE_QUEUE_LIMIT)
    if (!this.#run) void this.#drain()
  }

  reset(): void {
    this.#run?.abort()
    this.#run = null
    this.#queue = []
  }

  async #drain(): Promise<void> {
    const run = new AbortController()
    this.#run = run
    for (let line = this.#queue.shift(); line; line = run.signal.aborted ? undefined : this.#queue.shift()) {
      try {
        await this.#refine(line, run.signal)
      } catch (thrown) {
        log.debug(`자막 다듬기 건너뜀: ${causeOf(thrown)}`)
      }
    }
    if (this.#run === run) this.#run = null
  }

  async #refine(line: CaptionSegment, signal: AbortSignal): Promise<void> {
    const lines = this.#lines.current()
    const position = lines.indexOf(line)
    if (position < 0) return
    const previous = lines.slice(Math.max(0, position - PREVIOUS_LINES), position).map(({ text }) => text)
    const prompt = buildCaptionRefinePrompt({
      text: line.text,
      previous,
      glossary: this.#ports.glossary.promptSection(line.text),
    })
    const answer = await this.#ports.model.generate(prompt.text, {
      systemPrompt: prompt.systemPrompt,
      temperature: 0,
      maxTokens: Math.min(256, 2 * line.text.length + 32),
      timeoutMs: REFINE_TIMEOUT_MS,
      signal,
    })
    if (signal.aborted || answer.isCut) return
    const refined = acceptCaptionRefinement(line.text, answer.text)
    if (refined) this.#lines.replace(line, this.#ports.glossary.correct(refined).text)
  }
}

interface CaptionRefinePromptInput {
  text: string
  /** The lines before it. */
  previous: readonly string[]
  glossary?: string
}

function buildCaptionRefinePrompt({ text, previous, glossary = '' }: CaptionRefinePromptInput) {
  const context = previous.filter((line) => line.trim()).slice(-PREVIOUS_LINES)
  const texts = instructionFor(text, CAPTION_REFINE_PROMPTS)
  const parts = [
    ...(glossary.trim() ? [glossary.trim(), ''] : []),
    ...(context.length > 0 ? [texts.before, ...context, ''] : []),
    texts.line,
    text.trim(),
  ]
  return { systemPrompt: `${SUGGESTION_NO_THINK_PREFIX}\n${texts.system}`, text: parts.join('\n') }
}
