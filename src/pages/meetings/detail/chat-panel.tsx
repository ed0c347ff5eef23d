import { TextInput } from '@mantine/core'
import { IconSend2, IconTrash, IconX } from '@tabler/icons-react'
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/explain-error.ts'
import { withoutBold } from '../../../shared/language/markdown-reading.ts'
import { useSnapshot } from '../../observable.ts'
import { useI18n } from '../../texts/i18n.tsx'
import bubbles from '../../ui/chat.module.css'
import { IconButton } from '../../ui/icon-button.tsx'
import { PhosphorText } from '../../ui/phosphor-text.tsx'
import { PhysicalButton } from '../../ui/physical-button.tsx'
import { TypingDots } from '../../ui/typing-dots.tsx'
import { isImeComposingEvent } from '../../ui/typing-target.ts'
import classes from './chat.module.css'
import { MeetingChatModel, stripThinkTags } from './chat-model.ts'

/** Answers are shown as plain text. */
const textOf = (answer: string) => withoutBold(stripThinkTags(answer))

interface MeetingChatPanelProps {
  sessionId: string
  hidden: boolean
  onClose: () => void
}

export function MeetingChatPanel({ sessionId, hidden, onClose }: MeetingChatPanelProps) {
  const { t } = useI18n()
  const [chat] = useState(() => new MeetingChatModel(sessionId))
  useEffect(() => chat.connect(), [chat])
  const { messages, waiting, streamed, error } = useSnapshot(chat)
  const [input, setInput] = useState('')
  const answer = useMemo(() => textOf(streamed), [streamed])

  const list = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest text is what is being read
  useLayoutEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [messages, streamed, waiting, error, hidden])
  useEffect(() => {
    if (!hidden && !waiting) field.current?.focus({ preventScroll: true })
  }, [hidden, waiting])

  const send = () => {
    if (chat.ask(input)) setInput('')
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !event.shiftKey && !isImeComposingEvent(event)) send()
  }

  return (
    <section aria-label={t('meetings.ask')} hidden={hidden} data-docked className={classes.panel}>
      <div className={classes.head}>
        <PhosphorText variant="heading" component="h2">
          {t('meetings.ask')}
        </PhosphorText>
        <span className={classes.headActions}>
          {(messages.length > 0 || waiting) && (
            <IconButton size="sm" label={t('meeting.chatClear')} onClick={() => chat.clear()}>
              <IconTrash size={15} />
            </IconButton>
          )}
          <IconButton size="sm" label={t('meetings.askClose')} onClick={onClose}>
            <IconX size={15} />
          </IconButton>
        </span>
      </div>
      <div ref={list} className={classes.messages} aria-live="polite">
        {messages.map(({ role, content, timestamp }) => {
          const text = role === 'assistant' ? textOf(content) : content
          return (
            text && (
              <div key={`${role}${timestamp}`} className={bubbles.bubble} data-role={role}>
                {text}
              </div>
            )
          )
        })}
        {error !== null && (
          <button type="button" className={bubbles.bubble} data-role="error" onClick={() => chat.clearError()}>
            {errorText(error, t)}
          </button>
        )}
        {waiting && (
          // Read aloud once, when it is whole.
          <div className={bubbles.bubble} data-role="assistant" aria-live="off">
            {answer || <TypingDots />}
            {!answer && streamed && <span className={classes.reasoning}>{t('meeting.chatReasoning')}</span>}
          </div>
        )}
      </div>
      <div className={classes.strip} data-active={waiting || undefined} />
      <div className={classes.ask}>
        <TextInput
          ref={field}
          aria-label={t('meeting.chatPlaceholder')}
          placeholder={t('meeting.chatPlaceholder')}
          value={input}
          disabled={waiting}
          onChange={(event) => setInput(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <PhysicalButton
          tone="accent"
          aria-label={t('meetings.askSend')}
          disabled={waiting || !input.trim()}
          onClick={send}
        >
          <IconSend2 size={16} />
        </PhysicalButton>
      </div>
    </section>
  )
}
