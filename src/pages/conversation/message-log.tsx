import { IconRobot, IconVolume } from '@tabler/icons-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import bubbles from '../ui/chat.module.css'
import { IconButton } from '../ui/icon-button.tsx'
import { MarkdownText } from '../ui/markdown-text.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { TypingDots } from '../ui/typing-dots.tsx'
import classes from './conversation.module.css'
import type { Conversation } from './use-conversation.ts'

const SCROLL_DELAY_MS = 50

export function MessageLog({ conversation, isBusy }: { conversation: Conversation; isBusy: boolean }) {
  const { t } = useI18n()
  const { messages, streamingText, streamingMsgId, state, replay } = conversation
  const isThinking = state === 'thinking' && !streamingMsgId
  const hasVoice = useHasVoice()

  const end = useRef<HTMLDivElement>(null)
  const scrolling = useRef<number>(undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest text is what is being read
  useEffect(() => {
    // Put off by every piece of a fast reply, it would only come after the last one.
    scrolling.current ??= window.setTimeout(() => {
      scrolling.current = undefined
      end.current?.scrollIntoView({ behavior: 'smooth', block: 'end' })
    }, SCROLL_DELAY_MS)
  }, [messages, streamingText])
  useEffect(
    () => () => {
      window.clearTimeout(scrolling.current)
      scrolling.current = undefined
    },
    [],
  )

  return (
    <div role="log" aria-live="polite" aria-label={t('nav.aiChat')} className={classes.log}>
      {messages.length === 0 && !streamingText && state !== 'thinking' && (
        <div className={classes.empty}>
          <IconRobot size={32} stroke={1.5} aria-hidden="true" />
          <PhosphorText variant="heading" component="h2">
            {t('conversation.empty')}
          </PhosphorText>
          <p className={classes.hint}>{t('conversation.emptyHint')}</p>
        </div>
      )}
      {messages.map((message) =>
        message.role === 'user' ? (
          <div key={message.id} className={bubbles.bubble} data-role="user">
            {message.content}
          </div>
        ) : (
          message.content && (
            <AssistantLine key={message.id}>
              <div className={bubbles.bubble} data-markdown>
                <MarkdownText content={message.content} />
              </div>
              {hasVoice && (
                <IconButton
                  size="sm"
                  label={t('conversation.error.phase.tts')}
                  disabled={isBusy}
                  onClick={() => replay(message)}
                >
                  <IconVolume size={15} />
                </IconButton>
              )}
            </AssistantLine>
          )
        ),
      )}
      {streamingText && (
        <AssistantLine>
          {/* Read aloud once, when it is whole. */}
          <div className={bubbles.bubble} data-markdown aria-live="off">
            <MarkdownText content={streamingMsgId ? `${streamingText}▋` : streamingText} />
          </div>
        </AssistantLine>
      )}
      {isThinking && (
        <AssistantLine>
          <div role="status" aria-label={t('conversation.thinking')} className={bubbles.bubble}>
            <TypingDots />
          </div>
        </AssistantLine>
      )}
      <div ref={end} />
    </div>
  )
}

function AssistantLine({ children }: { children: ReactNode }) {
  return (
    <div className={classes.assistant}>
      <span aria-hidden="true" className={classes.mark}>
        <IconRobot size={16} />
      </span>
      {children}
    </div>
  )
}

function useHasVoice(): boolean {
  const [hasVoice, setHasVoice] = useState(false)
  useEffect(() => whenAnswered(desktopApi.zaredConversation.hasVoice(), setHasVoice), [])
  return hasVoice
}
