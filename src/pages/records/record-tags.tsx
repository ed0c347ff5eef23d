import { IconX } from '@tabler/icons-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import classes from './records.module.css'
import type { useEntryTags } from './use-entry-tags.ts'

interface RecordTagsProps {
  entryTags: ReturnType<typeof useEntryTags>
  activeTag: string | null
  isTyping: boolean
  onTypingDone: () => void
  onTypingStart: () => void
  onTagClick?: (tag: string) => void
}

/** A long tag is cut to one line; the pointer shows it whole. */
export function TagName({ tag }: { tag: string }) {
  return (
    <span title={tag} className={classes.tagName}>
      #{tag}
    </span>
  )
}

export function RecordTags(props: RecordTagsProps) {
  const { entryTags, activeTag, isTyping, onTypingDone, onTypingStart, onTagClick } = props
  const { t } = useI18n()
  const { tags, failure, add, remove, forgetInputFailure } = entryTags
  const [input, setInput] = useState('')
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (isTyping) field.current?.focus()
  }, [isTyping])
  if (tags.length === 0 && !isTyping && !failure) return null

  const finish = () => {
    setInput('')
    onTypingDone()
  }
  const submit = async () => {
    if (await add(input)) finish()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposingEvent(event)) return
    if (event.key === 'Enter') {
      event.preventDefault()
      void submit()
    } else if (event.key === 'Escape') {
      event.stopPropagation()
      finish()
      forgetInputFailure()
    }
  }
  const retry = () => {
    if (failure?.kind === 'remove') void remove(failure.tag)
    else {
      onTypingStart()
      void submit()
    }
  }

  return (
    <div className={classes.tags}>
      {tags.map(({ id, tag }) => (
        <span key={id} className={classes.tagChip} data-active={tag === activeTag || undefined}>
          <button type="button" aria-pressed={tag === activeTag} onClick={() => onTagClick?.(tag)}>
            <TagName tag={tag} />
          </button>
          <button type="button" aria-label={t('records.action.removeTag', { tag })} onClick={() => void remove(tag)}>
            <IconX size={12} aria-hidden="true" />
          </button>
        </span>
      ))}
      {isTyping && (
        <input
          ref={field}
          className={classes.tagInput}
          aria-label={t('memo.addTag')}
          aria-invalid={(failure && failure.kind !== 'remove') || undefined}
          placeholder={t('memo.tagPlaceholder')}
          value={input}
          onChange={(event) => {
            setInput(event.target.value)
            forgetInputFailure()
          }}
          onKeyDown={onKeyDown}
          onBlur={() => !input.trim() && finish()}
        />
      )}
      {failure?.kind === 'too-long' && (
        <span role="alert" className={classes.tagFailure}>
          {t('memo.tagTooLong', { max: 80 })}
        </span>
      )}
      {failure && failure.kind !== 'too-long' && (
        <span role="alert">
          <button type="button" className={classes.tagFailure} onClick={retry}>
            <TagName tag={failure.tag} /> · {t('common.retry')}
          </button>
        </span>
      )}
    </div>
  )
}
