import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type {
  ConversationFailure,
  ConversationMessage,
  ConversationSessionInfo,
  ConversationState,
  ReplayTarget,
} from '../../shared/conversation/conversation.ts'
import { causeOf, ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import { dayInWords } from '../../shared/language/day-in-words.ts'
import type { RoleMessage } from '../../shared/language/types.ts'
import { type AudioCaptureService, getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway, type RoutedLlmGateway } from '../language/llm-gateway.ts'
import { stripReasoningBlocks } from '../language/thinking-aloud.ts'
import { configGet } from '../settings/config-service.ts'
import { getSoundEffectService, type SoundName } from '../sounds/sound-effect-service.ts'
import { getLocalSTTService, type LocalSTTService } from '../speech-engine/local-stt-service.ts'
import { getTTSPlaybackService, type TTSPlaybackService } from '../speech-output/tts-playback-service.ts'
import { getLogger } from '../system/logger.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { trimHistory } from './history-limit.ts'
import { Listening } from './listening.ts'
import { textToReplay } from './replay-text.ts'
import { splitFinishedText } from './spoken-sentences.ts'
import { mainWindowSight, type WindowSight } from './window-sight.ts'

const log = getLogger('ZaredConversationService')

const SYSTEM_PROMPT =
  'You are Vyra, a helpful local AI voice assistant. Respond concisely and naturally, as if having a spoken conversation. Keep answers brief (2-3 sentences) unless the user asks for detail. Respond in the same language the user speaks.'

/** Half a second. */
const SHORTEST_UTTERANCE_BYTES = 16_000
const LOCAL_REPLY_LIMITS = { maxTokens: 512, timeoutMs: 60_000 }

export interface ConversationDependencies {
  microphone: Pick<AudioCaptureService, 'acquire' | 'on' | 'off'>
  recogniser: Pick<LocalSTTService, 'initialize' | 'transcribe'>
  models: Pick<RoutedLlmGateway, 'openChatStream'>
  voice: Pick<TTSPlaybackService, 'isAvailable' | 'speakSentences' | 'whenQuiet' | 'stop'>
  playSound(sound: SoundName): void
  /** Nobody may be listened to by a window that they don't see. */
  sight: WindowSight
}

interface ConversationEvents {
  'state-changed': [state: ConversationState]
  'conversation-error': [failure: ConversationFailure]
}

/**
 * Talks with the user: listens until the window says that they have finished, has a language model
 * answer, speaks the answer and listens again. After a typed question it doesn't listen: nobody asked
 * for the microphone. Nothing of it is stored.
 */
export class ZaredConversationService extends EventEmitter<ConversationEvents> {
  readonly #deps: ConversationDependencies
  readonly #listening: Listening
  /** Whoever signs in next neither reads what was said before nor has it told to their model. */
  readonly #leaveAccount = onAccountScopeChanged(() => {
    this.stopSession()
    this.clearHistory()
  })
  #state: ConversationState = 'idle'
  #messages: ConversationMessage[] = []
  #isActive = false
  #isReplaying = false
  #wasTyped = false
  #unwatch: (() => void) | undefined
  /** The reply being made or spoken. */
  #reply: AbortController | undefined
  /** Rises with every cancel and end, which a transcription can't be told of otherwise. */
  #turn = 0

  constructor(deps: ConversationDependencies) {
    super()
    this.#deps = deps
    this.#listening = new Listening(deps.microphone, {
      onLevel: (level) => safeSendToRenderer('zaredConversation:audioLevel', { level }),
      onLost: () => {
        this.#tellState()
        const failure = this.#listening.hasHeard
          ? new VyraError(ErrorCode.AudioCaptureFailed, 'The microphone went away')
          : new VyraError(ErrorCode.AudioDeviceNotFound, 'Failed to start microphone')
        this.#reportFailure('stt', failure)
      },
    })
  }

  get state(): ConversationState {
    return this.#state
  }

  get isActive(): boolean {
    return this.#isActive
  }

  getSessionInfo(): ConversationSessionInfo {
    const info = { state: this.#state, messages: this.getHistory(), isActive: this.#isActive }
    const { hasMicrophone, hasHeard } = this.#listening
    // What was heard before it went away can still be sent.
    const lacksMicrophone = this.#state === 'listening' && !hasMicrophone
    return lacksMicrophone ? { ...info, lacksMicrophone, hasHeard } : info
  }

  getHistory(): ConversationMessage[] {
    return [...this.#messages]
  }

  async startSession(): Promise<void> {
    if (this.#isActive) {
      throw new VyraError(ErrorCode.ConversationSessionAlreadyActive, 'Conversation session already active')
    }
    // The microphone would hear it.
    if (this.#isReplaying) this.#deps.voice.stop()
    this.#isActive = true
    this.#wasTyped = false
    this.#resumeListening()
    this.#deps.recogniser
      .initialize()
      .catch((thrown: unknown) => log.warn('STT 모델 사전 로드 실패 (transcribe 시 재시도):', causeOf(thrown)))
    log.info('Zared conversation session started')
  }

  stopSession(): void {
    if (!this.#isActive) return
    this.#isActive = false
    this.#listening.stop()
    this.#abandonTurn()
    this.#setState('idle')
    log.info('Zared conversation session stopped')
  }

  cancelResponse(): void {
    this.#abandonTurn()
    if (!this.#isActive) this.#setState('idle')
    else if (this.#state !== 'listening') this.#goOn()
  }

  clearHistory(): void {
    this.#messages = []
    this.#tellState()
  }

  /** Resolves when the whole turn is over, like `finishListening`. Begins a conversation where there is none. */
  async sendTextMessage(text: string): Promise<void> {
    // Who types on has read enough of what is still being spoken.
    if (this.#state === 'speaking') this.#abandonTurn()
    this.#requireNoReply()
    this.#isActive = true
    this.#wasTyped = true
    await this.#answer(text)
  }

  async finishListening(): Promise<void> {
    if (this.#state !== 'listening') return
    if (!this.#listening.hasHeard) {
      // Plugged in again, the microphone is only found by trying.
      if (!this.#listening.hasMicrophone) this.#resumeListening()
      return
    }
    const turn = this.#turn
    this.#wasTyped = false
    const audio = this.#listening.stop()
    this.#setState('thinking')
    this.#deps.playSound('recording-stop')
    if (audio.length < SHORTEST_UTTERANCE_BYTES) {
      this.#giveUpUtterance(unheard('No speech detected. Please speak and try again.'))
      return
    }
    const text = await this.#transcribe(audio, turn)
    if (text !== undefined) await this.#answer(text)
  }

  /** Speaks a message again; by default the newest answer. */
  async replayMessage(target?: ReplayTarget): Promise<void> {
    const sentences = splitFinishedText(textToReplay(this.#messages, target))
    const turn = this.#turn
    if (this.#isReplaying) return
    const wasActive = this.#isActive
    if (wasActive) this.#listening.stop()
    this.#setState('speaking')
    this.#isReplaying = true
    try {
      await this.#speak(sentences)
    } finally {
      this.#isReplaying = false
    }
    if (turn !== this.#turn || this.#isActive !== wasActive) return
    safeSendToRenderer('zaredConversation:ttsFinished', {})
    if (wasActive) this.#goOn()
    else this.#setState('idle')
  }

  dispose(): void {
    this.#leaveAccount()
    this.stopSession()
    this.removeAllListeners()
  }

  /** Nothing where nothing was said or the turn is over; the user then knows. */
  async #transcribe(audio: Buffer, turn: number): Promise<string | undefined> {
    const isCurrent = () => this.#isActive && turn === this.#turn
    try {
      const language = configGet('sttLanguage')
      const { text } = await this.#deps.recogniser.transcribe(audio, { language, vadFilter: true })
      if (!isCurrent()) return undefined
      if (text.trim()) return text.trim()
      this.#giveUpUtterance(unheard('No speech detected. Check microphone and try again.'))
    } catch (thrown) {
      if (!isCurrent()) return undefined
      log.error('STT failed in conversation:', causeOf(thrown))
      this.#giveUpUtterance(wrapError(thrown, ErrorCode.STTTranscriptionFailed))
    }
    return undefined
  }

  async #answer(content: string): Promise<void> {
    this.#requireNoReply()
    const reply = new AbortController()
    this.#reply = reply
    this.#listening.stop()
    const message = this.#remember('user', content)
    safeSendToRenderer('zaredConversation:userMessage', message)
    this.#setState('thinking')
    let failure: VyraError | undefined
    try {
      await this.#produceReply(reply.signal)
    } catch (thrown) {
      if (reply.signal.aborted) return
      log.error('LLM chat failed in conversation:', causeOf(thrown))
      failure = wrapError(thrown, ErrorCode.LLMProcessingFailed)
    }
    if (reply.signal.aborted) return
    this.#reply = undefined
    this.#goOn()
    if (failure !== undefined) this.#reportFailure('llm', failure)
  }

  async #produceReply(signal: AbortSignal): Promise<void> {
    const sentences = await this.#streamReply(signal)
    if (signal.aborted || sentences.length === 0 || !this.#deps.voice.isAvailable) return
    this.#setState('speaking')
    await this.#speak(sentences)
    if (signal.aborted) return
    safeSendToRenderer('zaredConversation:ttsFinished', {})
    this.#deps.playSound('chime')
  }

  /** Answers what to speak: the whole reply, since a voice that waits for words sounds broken. */
  async #streamReply(signal: AbortSignal): Promise<string[]> {
    const history = this.#messages.map(({ role, content }): RoleMessage => ({ role, content }))
    const { generator, backend } = await this.#deps.models.openChatStream(
      [{ role: 'system', content: `${SYSTEM_PROMPT} Today is ${dayInWords('en')}.` }, ...history],
      { signal, local: LOCAL_REPLY_LIMITS },
    )
    log.info(`Conversation LLM backend: ${backend}`)
    const messageId = randomUUID()
    let accumulated = ''
    for await (const delta of generator) {
      if (signal.aborted) return []
      accumulated += delta
      safeSendToRenderer('zaredConversation:assistantDelta', { messageId, delta, accumulated })
    }
    if (signal.aborted) return []
    // Its first answer tells that a model thinks aloud.
    const content = stripReasoningBlocks(accumulated)
    this.#remember('assistant', content, messageId)
    safeSendToRenderer('zaredConversation:assistantMessage', { messageId, content })
    return splitFinishedText(content)
  }

  /** Ends with the silence: someone else's reading may come first, and the microphone would hear it. */
  async #speak(sentences: string[]): Promise<void> {
    safeSendToRenderer('zaredConversation:ttsStarted', {})
    await this.#deps.voice.speakSentences(sentences)
    await this.#deps.voice.whenQuiet()
  }

  #requireNoReply(): void {
    if (this.#reply) {
      throw new VyraError(ErrorCode.ConversationLLMFailed, 'Conversation response is already in progress')
    }
  }

  #abandonTurn(): void {
    this.#turn += 1
    this.#reply?.abort()
    this.#reply = undefined
    this.#deps.voice.stop()
  }

  #remember(role: ConversationMessage['role'], content: string, id: string = randomUUID()): ConversationMessage {
    const message = { id, role, content, timestamp: Date.now() }
    this.#messages = trimHistory([...this.#messages, message])
    return message
  }

  /** After a turn. */
  #goOn(): void {
    if (this.#wasTyped || !this.#deps.sight.isSeen()) this.stopSession()
    else this.#resumeListening()
  }

  /** A reply that is on its way will listen again by itself. */
  #resumeListening(): void {
    if (!this.#isActive || this.#reply) return
    this.#listening.start()
    this.#setState('listening')
    this.#deps.playSound('recording-start')
  }

  #giveUpUtterance(error: VyraError): void {
    this.#goOn()
    this.#reportFailure('stt', error)
  }

  #reportFailure(phase: ConversationFailure['phase'], error: VyraError): void {
    const failure = { ...error.toJSON(), phase }
    safeSendToRenderer('zaredConversation:error', failure)
    this.emit('conversation-error', failure)
    this.#deps.playSound('error')
  }

  #setState(state: ConversationState): void {
    this.#state = state
    this.#unwatch?.()
    // An answer that is being spoken is heard to its end.
    this.#unwatch = state === 'listening' ? this.#deps.sight.onceLost(() => this.stopSession()) : undefined
    this.#tellState()
    this.emit('state-changed', state)
  }

  #tellState(): void {
    safeSendToRenderer('zaredConversation:stateChanged', this.getSessionInfo())
  }
}

let service: ZaredConversationService | undefined

export function getZaredConversationService(): ZaredConversationService {
  if (!service) {
    const created = new ZaredConversationService({
      microphone: getAudioCaptureService(),
      recogniser: getLocalSTTService(),
      models: getLlmGateway(),
      voice: getTTSPlaybackService(),
      playSound: (sound) => getSoundEffectService().play(sound),
      sight: mainWindowSight,
    })
    getShutdownRegistry().register({ name: 'conversation', dispose: () => created.dispose() })
    service = created
  }
  return service
}

function unheard(message: string): VyraError {
  return new VyraError(ErrorCode.STTNoAudioData, message).because('conversation.error.noSpeech')
}
