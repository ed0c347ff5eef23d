import { TextInput } from '@mantine/core'
import { IconCircleX, IconMicrophone, IconPlayerStopFilled, IconSend2, IconTrash } from '@tabler/icons-react'
import { type Dispatch, type KeyboardEvent, type SetStateAction, useState } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { ConfirmDialog } from '../ui/confirm-dialog.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { useFocusReturn } from '../ui/use-focus-return.ts'
import { conversationBadge } from './badge.ts'
import classes from './conversation.module.css'
import { MessageLog } from './message-log.tsx'
import { ZaredRecordingPanel } from './recording-panel.tsx'
import { type Conversation, useConversation } from './use-conversation.ts'

export function ZaredConversationPage() {
  const { t } = useI18n()
  const conversation = useConversation()
  const { isRealtime, isConnecting, isActive, lacksMicrophone, state, messages } = conversation
  const [text, setText] = useState('')
  const [isAsking, setIsAsking] = useState(false)
  const isBusy = state === 'thinking' || state === 'speaking'
  const isRecording = !isRealtime && state === 'listening' && !lacksMicrophone
  const badge = conversationBadge(isConnecting, isActive && !lacksMicrophone, state)

  const clear = async () => {
    await conversation.clear()
    setIsAsking(false)
  }
  return (
    <Page data-full>
      <PageHeader
        title={t('nav.aiChat')}
        description={t('tools.conversation.description')}
        action={
          <div className={classes.status}>
            {isRealtime && <TactileBadge>{t('tools.conversation.modeRealtime')}</TactileBadge>}
            {badge && (
              <TactileBadge
                role="status"
                tone={badge.tone}
                ledColor={badge.tone === 'accent' ? 'red' : badge.pulse ? 'amber' : undefined}
                ledPulse={badge.pulse}
              >
                {t(badge.label)}
              </TactileBadge>
            )}
            {messages.length > 0 && (
              <IconButton label={t('conversation.clearHistory')} onClick={() => setIsAsking(true)}>
                <IconTrash size={18} />
              </IconButton>
            )}
          </div>
        }
      />
      {(!isRecording || messages.length > 0) && <MessageLog conversation={conversation} isBusy={isBusy} />}
      {isRecording && <ZaredRecordingPanel />}
      <div className={classes.composer}>
        <MainButton conversation={conversation} />
        {!isRecording && (
          <MessageField conversation={conversation} isBusy={state === 'thinking'} text={text} setText={setText} />
        )}
        {isActive && <PhysicalButton onClick={conversation.stop}>{t('conversation.end')}</PhysicalButton>}
      </div>
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('tools.conversation.clearTitle')}
        body={t('tools.conversation.clearBody', { count: messages.length })}
        confirmLabel={t('tools.conversation.clearConfirm')}
        onConfirm={() => void clear()}
        onClose={() => setIsAsking(false)}
      />
    </Page>
  )
}

/** Stays one element, so that someone at the keyboard can go on pressing it. */
function MainButton({ conversation }: { conversation: Conversation }) {
  const { t } = useI18n()
  const { isActive, isRealtime, lacksMicrophone, hasHeard, state, start, stop, finish, cancel } = conversation
  const [label, Icon, press] = (() => {
    if (state === 'speaking') return ['tools.conversation.stopVoice', IconCircleX, cancel] as const
    if (!isActive) return ['tools.conversation.start', IconMicrophone, () => void start()] as const
    // Tries again.
    if (lacksMicrophone && !hasHeard) return ['tools.conversation.start', IconMicrophone, finish] as const
    if (state === 'idle') return ['conversation.idle', IconMicrophone, undefined] as const
    if (state !== 'listening') return ['tools.conversation.cancelResponse', IconCircleX, cancel] as const
    return isRealtime
      ? (['tools.conversation.stop', IconPlayerStopFilled, stop] as const)
      : (['tools.conversation.finish', IconPlayerStopFilled, finish] as const)
  })()
  return (
    <Tooltip label={t(label)}>
      <PhysicalButton
        tone={press === cancel || !press ? 'glass' : 'accent'}
        aria-label={t(label)}
        disabled={!press}
        leftSection={state === 'speaking' && <Icon size={18} />}
        onClick={press}
      >
        {state === 'speaking' ? t(label) : <Icon size={18} />}
      </PhysicalButton>
    </Tooltip>
  )
}

interface MessageFieldProps {
  conversation: Conversation
  isBusy: boolean
  text: string
  setText: Dispatch<SetStateAction<string>>
}

function MessageField({ conversation, isBusy, text, setText }: MessageFieldProps) {
  const { t } = useI18n()
  // A disabled field loses the focus, and the next question would need a click.
  const field = useFocusReturn<HTMLInputElement>(isBusy)
  const canSend = Boolean(text.trim()) && !isBusy && !conversation.isSending

  const send = () => {
    if (!canSend) return
    setText('')
    void conversation.send(text.trim(), () => setText((typedSince) => typedSince || text.trim()))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isImeComposingEvent(event)) return
    event.preventDefault()
    send()
  }
  return (
    <>
      <TextInput
        ref={field}
        className={classes.field}
        aria-label={t('conversation.inputPlaceholder')}
        placeholder={t(isBusy ? 'conversation.thinking.placeholder' : 'conversation.inputPlaceholder')}
        value={isBusy ? '' : text}
        disabled={isBusy}
        onChange={(event) => setText(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <Tooltip label={t('tools.conversation.send')}>
        <PhysicalButton aria-label={t('tools.conversation.send')} disabled={!canSend} onClick={send}>
          <IconSend2 size={16} />
        </PhysicalButton>
      </Tooltip>
    </>
  )
}
