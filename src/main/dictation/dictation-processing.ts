import type { ScreenContext, ZaredSession } from '../../shared/dictation/session.ts'
import { ErrorCode, errorFrom, VyraError, wrapError } from '../../shared/errors.ts'
import { isSameWording, withoutNewBold } from '../../shared/language/model-answers.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationPorts } from './dictation-ports.ts'
import { isInformed, type ModelRoute, routeUsesLlm, type ZaredLlmRoute } from './dictation-route.ts'
import type { SessionRun } from './session-run.ts'

/** Half a second: nobody says anything in less. */
const MIN_TRANSCRIBED_BYTES = 16_000
/** In the place of the selected text, whose own marks and words are no part of the command. */
const SELECTED = 'x'
/** Who selects words or lines with keys or the mouse gets a blank or a line break beside them, which stays. */
const WITHOUT_OUTER_BLANKS = /\S(?:.*\S)?/s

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
  const words = await transcribe(audio, task, ports).catch((thrown) => {
    if (thrown instanceof RunEnded || hasNoWords(thrown)) throw thrown
    throw errorFrom(thrown, ErrorCode.STTTranscriptionFailed, 'Transcription failed')
  })
  const selection = task.run.actionId === 'command' ? await task.captureSelection() : null
  ensureCurrent(task)
  if (selection) return workOnSelection(task, ports, words.cleaned, selection)

  const { text, route } = routeOf(words, task, ports)
  if (routeUsesLlm(route)) {
    const isSecret = await ports.output.isSecret()
    ensureCurrent(task)
    return isSecret ? words.cleaned : runModel(task, ports, route, text, words.language)
  }
  if (route.reason === 'llm-unavailable') {
    task.onModelUnavailable(
      new VyraError(
        ErrorCode.LLMServerUnreachable,
        'Ollama unavailable — inserting raw transcription without LLM post-processing',
      ),
    )
  }
  return text
}

/** No words were recognised. */
export function hasNoWords(thrown: unknown): boolean {
  return (
    thrown instanceof VyraError &&
    (thrown.code === ErrorCode.STTAudioTooShort || thrown.code === ErrorCode.STTNoAudioData)
  )
}

interface Words {
  /** Without slips of the tongue. */
  cleaned: string
  /** As it is set, or as the recogniser heard it. */
  language: string | undefined
}

async function transcribe(audio: Uint8Array, task: ProcessingTask, ports: DictationPorts): Promise<Words> {
  const { session } = task
  if (audio.length < MIN_TRANSCRIBED_BYTES) {
    throw new VyraError(ErrorCode.STTAudioTooShort, 'No speech detected. Please speak and try again.')
  }
  const language = ports.sttLanguage()
  const initialPrompt = attempt(() => ports.text.sttHint(), '') || undefined
  await task.drainPreviews()
  ensureCurrent(task)

  const result = await ports.speech.transcribe(audio, { language, initialPrompt })
  ensureCurrent(task)
  if (!result.text.trim()) {
    throw new VyraError(ErrorCode.STTNoAudioData, 'No speech detected. Check your microphone and try again.')
  }

  const corrected = attempt(() => ports.text.correctDictionary(result.text), result.text)
  const text = await ports.text.correctLearned(corrected)
  ensureCurrent(task)
  session.transcription = text
  task.onTranscript(text)

  const heard = language ?? result.language
  return { cleaned: ports.text.clean(text, heard), language: heard }
}

/** What a spoken command asks for, or the settings. */
function routeOf(
  { cleaned }: Words,
  { run }: ProcessingTask,
  ports: DictationPorts,
): { text: string; route: ZaredLlmRoute } {
  const command = attempt(() => ports.text.matchCommand(cleaned, run.actionId === 'command'), null)
  const route = ports.language.resolveRoute(run.actionId, command?.instructionId ?? null)
  if (!command) return { text: cleaned, route }
  log.info(`Zared command matched: instruction=${command.instructionId}`)
  return { text: command.cleanedText, route }
}

async function runModel(
  task: ProcessingTask,
  ports: DictationPorts,
  route: ModelRoute,
  text: string,
  language: string | undefined,
): Promise<string> {
  const { run, session } = task
  const isPolishing = ports.language.isPolishing(route)
  // Where a text is only to be written anew, models take what else they are told for a part of it.
  const context = isInformed(route) && !isPolishing ? await screenContextOf(task, ports, text) : ''
  try {
    const answer = await ports.language.process(route, context + text, run.controller.signal, language, text)
    ensureCurrent(task)
    session.processedText = ports.text.correct(withoutNewBold(text, answer))
    return session.processedText
  } catch (thrown) {
    if (thrown instanceof RunEnded || !task.isCurrent()) throw new RunEnded()
    const error =
      route.kind === 'chain'
        ? wrapError(thrown, ErrorCode.ChainExecutionFailed, 'Chain execution failed')
        : wrapError(thrown, ErrorCode.LLMProcessingFailed, 'LLM processing failed')
    if (!isPolishing && error.code !== ErrorCode.LLMServerUnreachable) throw error
    task.onModelUnavailable(error)
    return text
  }
}

async function screenContextOf(task: ProcessingTask, ports: DictationPorts, text: string): Promise<string> {
  const { run, session } = task
  const context = mergeContext(session.screenContext, await run.windowContext, await task.captureSelection())
  session.screenContext = context
  ensureCurrent(task)
  return context ? attempt(() => ports.screen.buildPrompt(context, text), '') : ''
}

/** What was said is an order, and must never take the place of the text that it is about. */
async function workOnSelection(
  task: ProcessingTask,
  ports: DictationPorts,
  request: string,
  selection: string,
): Promise<string> {
  const { run, session } = task
  const command = attempt(() => ports.text.matchCommand(`${request}\n\n${SELECTED}`, true), null)
  // With more words than the keyword, only all of them say what is wanted: "translate this into French".
  const isKeywordAlone = command?.cleanedText === SELECTED
  const route = ports.language.resolveRoute(run.actionId, isKeywordAlone ? command.instructionId : null)
  if (!routeUsesLlm(route)) throw new VyraError(ErrorCode.LLMServerUnreachable, 'No model for the selected text')
  try {
    const wanted: ModelRoute = isKeywordAlone ? route : { kind: 'request', request }
    const answer = await ports.language.process(wanted, selection, run.controller.signal)
    const output = withoutNewBold(selection, answer)
    ensureCurrent(task)
    if (isSameWording(output, request)) {
      throw new VyraError(ErrorCode.LLMProcessingFailed, 'The model did not do what it was asked')
    }
    session.processedText = output
    return selection.replace(WITHOUT_OUTER_BLANKS, () => output.trim())
  } catch (thrown) {
    if (thrown instanceof RunEnded || !task.isCurrent()) throw new RunEnded()
    throw wrapError(thrown, ErrorCode.LLMProcessingFailed, 'LLM processing failed')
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
function attempt<Value>(work: () => Value, otherwise: Value): Value {
  try {
    return work()
  } catch (thrown) {
    log.debug('A step of the dictation was skipped', thrown)
    return otherwise
  }
}
