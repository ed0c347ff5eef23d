import { Group, Textarea, TextInput } from '@mantine/core'
import {
  IconAlertTriangle,
  IconCopy,
  IconFileText,
  IconPencil,
  IconPlayerPlay,
  IconPlayerStop,
  IconStar,
  IconStarFilled,
  IconTag,
  IconTrash,
} from '@tabler/icons-react'
import { type KeyboardEvent, lazy, type ReactNode, Suspense, useEffect, useRef, useState } from 'react'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { formatDuration } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { useCopied } from '../ui/use-copied.ts'
import { useFocusReturn } from '../ui/use-focus-return.ts'
import { useOfferText } from '../ui/use-offer-text.ts'
import { dropEditDraft, editDraft, keepEditDraft } from './edit-drafts.ts'
import { browserHistoryAudioPort, HistoryAudioPlayer, type HistoryAudioPlayerState } from './history-audio-player.ts'
import { RecordTags } from './record-tags.tsx'
import { recordFailure, recordOriginalText, recordPrimaryText } from './record-text.ts'
import classes from './records.module.css'
import { useEntryTags } from './use-entry-tags.ts'
import type { RecordOperations } from './use-record-operations.ts'

/** Few records have a summary. */
const MarkdownText = lazy(async () => ({
  default: (await import('../ui/markdown-text.tsx')).MarkdownText,
}))

const COPIED_MS = 1500

interface RecordDetailProps extends RecordOperations {
  entry: HistoryEntry
  activeTag: string | null
  id: string
  label: string
}

export function RecordDetail({ entry, activeTag, id, label, ...operations }: RecordDetailProps) {
  const { t } = useI18n()
  const [showOriginal, setShowOriginal] = useState(false)
  const [isEditing, setIsEditing] = useState(() => editDraft(entry.id) !== undefined)
  const [isTypingTag, setIsTypingTag] = useState(false)
  const tagButton = useFocusReturn(isTypingTag)
  const editButton = useFocusReturn(isEditing)
  const entryTags = useEntryTags(entry.id, operations.onTagsChanged)
  const primary = recordPrimaryText(entry)
  const original = recordOriginalText(entry)
  const summary = entry.summaryText?.trim()
  const failure = recordFailure(entry, t)
  const hasText = primary.trim() !== ''

  return (
    <section id={id} aria-label={label} className={classes.detail}>
      {failure && failure !== label && (
        <p className={classes.failure}>
          <IconAlertTriangle size={16} aria-hidden="true" />
          {failure}
        </p>
      )}
      {summary && (
        <>
          <Caption>{t('meetingSummary.summary')}</Caption>
          <Suspense fallback={<p className={classes.body}>{summary}</p>}>
            <MarkdownText content={summary} />
          </Suspense>
        </>
      )}
      {(summary || original) && <Caption>{t(`records.section.${original ? 'polished' : 'original'}`)}</Caption>}
      {isEditing ? (
        <EditForm entry={entry} onUpdate={operations.onUpdate} onClose={() => setIsEditing(false)} />
      ) : (
        hasText && <p className={classes.body}>{primary}</p>
      )}
      {original && (
        <>
          <LinkButton aria-expanded={showOriginal} onClick={() => setShowOriginal((before) => !before)}>
            {t(showOriginal ? 'records.hideOriginal' : 'records.showOriginal')}
          </LinkButton>
          {showOriginal && <p className={classes.body}>{original}</p>}
        </>
      )}
      <RecordTags
        entryTags={entryTags}
        activeTag={activeTag}
        isTyping={isTypingTag}
        onTypingStart={() => setIsTypingTag(true)}
        onTypingDone={() => setIsTypingTag(false)}
        onTagClick={operations.onTagClick}
      />
      <div className={classes.actions}>
        {hasText && (
          <CopyButton
            icon={<IconCopy size={15} />}
            label={t('common.copy')}
            text={primary}
            onCopy={operations.onCopy}
          />
        )}
        {original && (
          <CopyButton
            icon={<IconFileText size={15} />}
            label={t('records.action.copyOriginal')}
            text={original}
            onCopy={operations.onCopy}
          />
        )}
        {/* Captions keep no sound. */}
        {entry.duration > 0 && entry.mode !== 'caption' && <PlayButton historyId={entry.id} />}
        <span className={classes.aside}>
          <MetaLine entry={entry} />
          <IconButton
            label={t(entry.isFavorite ? 'history.unfavorite' : 'history.favorite')}
            isOn={entry.isFavorite}
            onClick={() => operations.onToggleFavorite(entry)}
          >
            {entry.isFavorite ? <IconStarFilled size={16} /> : <IconStar size={16} />}
          </IconButton>
          <IconButton ref={tagButton} label={t('memo.addTag')} onClick={() => setIsTypingTag(true)}>
            <IconTag size={16} />
          </IconButton>
          <IconButton ref={editButton} label={t('common.edit')} onClick={() => setIsEditing(true)}>
            <IconPencil size={16} />
          </IconButton>
          <IconButton label={t('common.delete')} danger onClick={() => operations.onDelete(entry)}>
            <IconTrash size={16} />
          </IconButton>
        </span>
      </div>
    </section>
  )
}

const Caption = ({ children }: { children: ReactNode }) => (
  <PhosphorText variant="label" component="h3" style={{ marginBottom: 4 }}>
    {children}
  </PhosphorText>
)

interface CopyButtonProps {
  icon: ReactNode
  label: string
  text: string
  onCopy: RecordOperations['onCopy']
}

function CopyButton({ icon, label, text, onCopy }: CopyButtonProps) {
  const { t } = useI18n()
  const { copied, copy } = useCopied(onCopy, COPIED_MS)
  return (
    <PhysicalButton size="sm" leftSection={icon} onClick={() => copy(text)}>
      {copied ? t('common.copied') : label}
    </PhysicalButton>
  )
}

function PlayButton({ historyId }: { historyId: string }) {
  const { t } = useI18n()
  const [state, setState] = useState<HistoryAudioPlayerState>('idle')
  const player = useRef<HistoryAudioPlayer>(undefined)
  useEffect(
    () => () => {
      player.current?.dispose()
      player.current = undefined
    },
    [],
  )
  const toggle = () => {
    player.current ??= new HistoryAudioPlayer(browserHistoryAudioPort, setState)
    if (state === 'playing') player.current.stop()
    else void player.current.play(historyId)
  }
  const isPlaying = state === 'playing'
  const isUnavailable = state === 'unavailable'
  const text = t(isPlaying ? 'history.stopAudio' : 'history.playAudio')
  const hint = isUnavailable ? t('history.audioUnavailable') : text
  return (
    <Tooltip label={hint} disabled={!isUnavailable} multiline maw={320}>
      <PhysicalButton
        size="sm"
        tone={isUnavailable ? 'danger' : 'glass'}
        aria-label={hint}
        busy={state === 'loading'}
        leftSection={isPlaying ? <IconPlayerStop size={15} /> : <IconPlayerPlay size={15} />}
        onClick={toggle}
      >
        {text}
      </PhysicalButton>
    </Tooltip>
  )
}

function MetaLine({ entry }: { entry: HistoryEntry }) {
  const parts = [
    entry.duration > 0 && formatDuration(entry.duration),
    entry.focusedAppName,
    entry.detectedLanguage?.toUpperCase(),
  ]
  return <span className={classes.meta}>{parts.filter(Boolean).join(' · ')}</span>
}

interface EditFormProps {
  entry: HistoryEntry
  onUpdate: RecordOperations['onUpdate']
  onClose: () => void
}

function EditForm({ entry, onUpdate, onClose }: EditFormProps) {
  const { t } = useI18n()
  const [draft, setDraft] = useState(() => editDraft(entry.id) ?? {})
  const { title = entry.title ?? '', text = recordPrimaryText(entry) } = draft
  const edit = (change: typeof draft) => {
    const changed = { ...draft, ...change }
    setDraft(changed)
    keepEditDraft(entry.id, changed)
  }
  const close = () => {
    dropEditDraft(entry.id)
    onClose()
  }
  const offerText = useOfferText()
  const latestOffer = useRef(offerText)
  latestOffer.current = offerText
  useEffect(
    () => () => {
      const { title, text = title } = editDraft(entry.id) ?? {}
      if (!text) return
      whenAnswered(desktopApi.history.getById({ id: entry.id }), (found) => {
        if (!found) latestOffer.current(text)
      })
    },
    [entry.id],
  )
  const [isSaving, setIsSaving] = useState(false)
  const field = entry.polishedText?.trim() ? 'polishedText' : 'originalText'
  const textArea = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    const area = textArea.current
    area?.focus()
    // What is typed or dictated now goes on where the text ends.
    area?.setSelectionRange(area.value.length, area.value.length)
  }, [])
  const save = async () => {
    setIsSaving(true)
    // Null crosses the bridge and clears the title; a missing field would leave it.
    const isSaved = await onUpdate(entry, {
      ...(draft.title !== undefined && { title: title.trim() || null }),
      ...(draft.text !== undefined && { [field]: text }),
    })
    setIsSaving(false)
    if (isSaved) close()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (isSaving || isImeComposingEvent(event)) return
    if (event.key === 'Escape') {
      event.stopPropagation()
      close()
    } else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey) && text.trim()) {
      event.preventDefault()
      void save()
    }
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys of the fields inside
    <div className={classes.editForm} onKeyDown={onKeyDown}>
      <TextInput
        aria-label={t('meetings.renameDialog.label')}
        placeholder={t('meetings.renameDialog.label')}
        value={title}
        onChange={(event) => edit({ title: event.currentTarget.value })}
      />
      <Textarea
        ref={textArea}
        aria-label={t(field === 'polishedText' ? 'records.section.polished' : 'records.section.original')}
        autosize
        minRows={3}
        maxRows={20}
        value={text}
        onChange={(event) => edit({ text: event.currentTarget.value })}
      />
      <Group justify="flex-end" gap={8}>
        <PhysicalButton size="sm" busy={isSaving} onClick={close}>
          {t('common.cancel')}
        </PhysicalButton>
        <PhysicalButton size="sm" tone="accent" busy={isSaving} disabled={!text.trim()} onClick={() => void save()}>
          {t('common.save')}
        </PhysicalButton>
      </Group>
    </div>
  )
}
