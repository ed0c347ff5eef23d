import type { ScreenContext, ZaredSession } from '../../shared/dictation/session.ts'
import { ErrorCode, errorFrom, VyraError, wrapError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationPorts } from './dictation-ports.ts'
import { routeUsesLlm, type ZaredLlmRoute } from './dictation-route.ts'
import type { SessionRun } from './session-run.ts'

/** Half a second: nobody says anything in less. */
const MIN_TRANSCRIBED_BYTES = 16_000

const log = getLogger('ZaredModeService')

export interface ProcessingTask {
  run: SessionRun
  /** The live record; its texts and its context are filled in on the way. */
  session: ZaredSession
  isCurrent(): boolean
  drainPreviews(): Promise<void>
  onTranscript(text: string): void
  onModelUnavailable(error: VyraError): void
  captureSelection(): Promise<string | null> | null
}

/** The run ended while something was waited for; nothing is wrong and nothing is to be done. */
export class RunEnded extends Error {}

/** From a released recording to the text to insert. Every failure is a VyraError with its final code. */
export async function processRecording(
  audio: Uint8Array,
  task: ProcessingTask,
  ports: DictationPorts,
): Promise<string> {
  const text = await transcribe(audio, task, ports).catch((thrown) => {
    if (thrown instanceof RunEnded || hasNoWords(thrown)) throw thrown
    throw errorFrom(thrown, ErrorCode.STTTranscriptionFailed, 'Transcription failed')
  })
  if (!routeUsesLlm(text.route)) {
    if (text.route.reason === 'llm-unavailable') {
      task.onModelUnavailable(
        new VyraError(
          ErrorCode.LLMServerUnreachable,
          'Ollama unavailable — inserting raw transcription without LLM post-processing',
        ),
      )
    }
    return text.cleaned
  }
  return runModel(task, ports, text.route, text.cleaned)
}

/** No words were recognised. */
export function hasNoWords(thrown: unknown): boolean {
  return (
    thrown instanceof VyraError &&
    (thrown.code === ErrorCode.STTAudioTooShort || thrown.code === ErrorCode.STTNoAudioData)
  )
}

async function transcribe(
  audio: Uint8Array,
  task: ProcessingTask,
  ports: DictationPorts,
): Promise<{ cleaned: string; route: ZaredLlmRoute }> {
  const { run, session } = task
  if (audio.length < MIN_TRANSCRIBED_BYTES) {
    throw new VyraError(ErrorCode.STTAudioTooShort, 'No speech detected. Please speak and try again.')
  }
  const language = ports.sttLanguage()
  const initialPrompt = (await attempt(() => ports.text.sttHint(), '')) || undefined
  await task.drainPreviews()
  ensureCurrent(task)

  const result = await ports.speech.transcribe(audio, { language, initialPrompt })
  ensureCurrent(task)
  if (!result.text.trim()) {
    throw new VyraError(ErrorCode.STTNoAudioData, 'No speech detected. Check your microphone and try again.')
  }

  let text = await attempt(() => ports.text.correctDictionary(result.text), result.text)
  text = await ports.text.correctLearned(text)
  ensureCurrent(task)
  session.transcription = text
  task.onTranscript(text)

  const command = await attempt(() => ports.text.matchCommand(text, run.actionId === 'command'), null)
  ensureCurrent(task)
  const route = ports.language.resolveRoute(run.actionId, command?.instructionId ?? null)
  if (command) {
    log.info(`Zared command matched: instruction=${command.instructionId}`)
    // Where no model carries it out, its words are inserted with the others.
    if (routeUsesLlm(route)) text = command.cleanedText
  }
  return { cleaned: ports.text.clean(text, language ?? result.language), route }
}

async function runModel(
  task: ProcessingTask,
  ports: DictationPorts,
  route: Exclude<ZaredLlmRoute, { kind: 'insert-raw' }>,
  text: string,
): Promise<string> {
  const { run, session } = task
  session.screenContext = mergeContext(session.screenContext, await run.windowContext, await task.captureSelection())
  ensureCurrent(task)
  const context = session.screenContext
    ? await attempt(() => ports.screen.buildPrompt(session.screenContext as ScreenContext), '')
    : ''
  try {
    const output = await ports.language.process(route, context + text, run.controller.signal)
    ensureCurrent(task)
    session.processedText = await ports.text.correct(output)
    ensureCurrent(task)
    return session.processedText
  } catch (thrown) {
    if (thrown instanceof RunEnded || !task.isCurrent()) throw new RunEnded()
    throw route.kind === 'chain'
      ? wrapError(thrown, ErrorCode.ChainExecutionFailed, 'Chain execution failed')
      : wrapError(thrown, ErrorCode.LLMProcessingFailed, 'LLM processing failed')
  }
}

function mergeContext(
  recorded: ScreenContext | null,
  window: ScreenContext | null,
  selectedText: string | null,
): ScreenContext | null {
  if (!window && !selectedText) return recorded
  const base = window ?? recorded ?? { appName: null, windowTitle: null, selectedText: null, capturedAt: Date.now() }
  return selectedText ? { ...base, selectedText } : base
}

function ensureCurrent(task: ProcessingTask): void {
  if (!task.isCurrent()) throw new RunEnded()
}

/** A helpful extra that fails must not cost the dictation. */
async function attempt<Value>(work: () => Value | Promise<Value>, otherwise: Value): Promise<Value> {
  try {
    return await work()
  } catch (thrown) {
    log.debug('A step of the dictation was skipped', thrown)
    return otherwise
  }
}
