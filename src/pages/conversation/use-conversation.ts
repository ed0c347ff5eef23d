import { useEffect, useRef, useState } from 'react'
import type { ConversationFailure, ConversationMessage } from '../../shared/conversation/conversation.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import { desktopApi } from '../desktop-api.ts'
import { useSnapshot } from '../observable.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { LocalConversation } from './local-conversation.ts'
import { RealtimeSessionController, type RealtimeTransport } from './realtime-session-controller.ts'
import { createWindowRealtimeTransport } from './realtime-transport.ts'

export type Conversation = ReturnType<typeof useConversation>

const local = desktopApi.zaredConversation

/** One conversation for the page, whichever of the two ways it runs. */
export function useConversation() {
  const { t } = useI18n()
  const notify = useNotify()
  const [isRealtime, setIsRealtime] = useState(false)
  const [mirror] = useState(() => new LocalConversation())
  const localState = useSnapshot(mirror)
  // Failures arrive long after the page has subscribed to them, maybe in another language.
  const translate = useRef(t)
  translate.current = t
  const reportFailure = (phase: ConversationFailure['phase'], error: Failure) => {
    const t = translate.current
    const text = errorText(error, t)
    const isSilence = error.reason?.key === 'conversation.error.noSpeech'
    const message = isSilence ? text : `${t(`conversation.error.phase.${phase}`)}: ${text}`
    notify({ severity: 'warning', message })
  }
  const realtime = useRealtimeConversation({ onError: (error) => reportFailure('llm', error) })
  const starting = useExclusive()
  const sending = useExclusive()
  const clearing = useExclusive()

  // biome-ignore lint/correctness/useExhaustiveDependencies: the choice is made once for each visit
  useEffect(() => {
    let isShown = true
    const config = desktopApi.config.getAll().catch(() => null)
    const disconnect = mirror.connect(async () => {
      const answer = await config
      // A conversation that still runs on this machine would else go on unseen, with an open microphone.
      const isFree = isShown && !mirror.getState().isActive
      if (isFree && answer?.success && answer.data.conversationBackend === 'realtime') setIsRealtime(true)
    })
    const unsubscribe = local.onError((failure) => reportFailure(failure.phase, failure))
    return () => {
      isShown = false
      disconnect()
      unsubscribe()
    }
  }, [mirror])

  /** With what the user has typed for the connection that failed. */
  const fallBack = async (texts: string[]) => {
    setIsRealtime(false)
    notify({ severity: 'warning', message: t('conversation.realtime.fallback') })
    if (texts.length > 0) await local.sendMessage({ text: texts.join('\n') })
    else await local.startSession()
  }

  const start = () =>
    starting.exclusively(async () => {
      if (!isRealtime) await local.startSession()
      else if ((await realtime.start()) === 'failed') await fallBack(realtime.takeUnsent())
    })

  /** Answers false when the conversation ended before it took the text. */
  const send = async (text: string): Promise<boolean> => {
    if (!isRealtime) return (await local.sendMessage({ text })).success
    const outcome = realtime.isActive ? 'live' : await realtime.start()
    if (outcome === 'failed') await fallBack([text])
    if (outcome === 'live') realtime.sendText(text)
    return outcome !== 'cancelled'
  }

  const clear = () =>
    clearing.exclusively(async () => {
      if (isRealtime) return realtime.clearMessages()
      const answer = await local.clearHistory().catch(() => null)
      if (answer?.success) mirror.forgetMessages()
      else notify({ severity: 'error', message: t('tools.conversation.clearFailed') })
    })

  const shown = isRealtime ? { ...realtime, state: realtime.conversationState } : localState
  const isReadingAloud = isRealtime && localState.state === 'speaking'
  return {
    isRealtime,
    isConnecting: isRealtime && realtime.connectionState === 'connecting',
    state: isReadingAloud ? 'speaking' : shown.state,
    messages: shown.messages,
    isActive: shown.isActive,
    lacksMicrophone: !isRealtime && localState.lacksMicrophone === true,
    hasHeard: localState.hasHeard === true,
    streamingText: shown.streamingText,
    streamingMsgId: shown.streamingMsgId,
    isSending: sending.isBusy,
    start,
    stop: () => (isRealtime ? realtime.stop() : void local.stopSession()),
    finish: () => void local.finishListening(),
    send(text: string, giveBack: () => void) {
      const work = async () => {
        if (!(await send(text))) giveBack()
      }
      // On this machine it lasts until the voice ends, and the next question needn't wait for that.
      return isRealtime ? sending.exclusively(work) : work()
    },
    cancel: () => (isRealtime && !isReadingAloud ? realtime.cancelResponse() : void local.cancelResponse()),
    clear,
    replay: ({ id, content }: ConversationMessage) => void local.replayMessage({ messageId: id, text: content }),
  }
}

interface RealtimeOptions {
  onError: (error: Failure) => void
  createTransport?: () => RealtimeTransport
}

/** Lives and ends with the page. */
function useRealtimeConversation({ onError, createTransport = createWindowRealtimeTransport }: RealtimeOptions) {
  const [controller] = useState(() => new RealtimeSessionController(createTransport))
  const snapshot = useSnapshot(controller)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page's first callback will do
  useEffect(() => {
    let { error } = controller.getState()
    // At once, so that what the page says about a failed start comes after its reason.
    const unsubscribe = controller.subscribe(() => {
      const latest = controller.getState().error
      if (latest && latest !== error) onError(latest)
      error = latest
    })
    // Nobody may be listened to by a window that they don't see.
    const onVisibility = () => {
      if (document.hidden) controller.stop()
    }
    document.addEventListener('visibilitychange', onVisibility)
    return () => {
      document.removeEventListener('visibilitychange', onVisibility)
      unsubscribe()
      controller.stop()
    }
  }, [controller])

  return {
    ...snapshot,
    isActive: snapshot.connectionState === 'connecting' || snapshot.connectionState === 'live',
    start: () => controller.start(),
    stop: () => controller.stop(),
    sendText: (text: string) => controller.sendText(text),
    takeUnsent: () => controller.takeUnsent(),
    cancelResponse: () => controller.cancelResponse(),
    clearMessages: () => controller.clearMessages(),
  }
}
