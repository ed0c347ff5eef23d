import { TextInput } from '@mantine/core'
import type { KeyboardEvent } from 'react'
import type { RagQueryResult } from '../../shared/knowledge/knowledge-state.ts'
import { useI18n } from '../texts/i18n.tsx'
import { MarkdownText } from '../ui/markdown-text.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { useFocusReturn } from '../ui/use-focus-return.ts'
import classes from './knowledge.module.css'
import type { useQuestion } from './use-question.ts'

const KNOWLEDGE_EXAMPLE_KEYS = ['summary', 'schedule', 'policy'] as const
const EXCERPT_LENGTH = 160

interface QuestionSectionProps {
  question: ReturnType<typeof useQuestion>
  hasDocuments: boolean
}

export function QuestionSection({ question, hasDocuments }: QuestionSectionProps) {
  const { t } = useI18n()
  const { text, setText, isAsking, result, error, ask } = question
  const field = useFocusReturn<HTMLInputElement>(isAsking)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !event.shiftKey && !isImeComposingEvent(event)) void ask(text)
  }

  return (
    <section aria-label={t('rag.askQuestion')} className={classes.question}>
      <div className={classes.ask}>
        <TextInput
          aria-label={t('rag.askQuestion')}
          placeholder={t(hasDocuments ? 'rag.queryPlaceholder' : 'tools.knowledge.queryNeedsDocs')}
          value={text}
          ref={field}
          disabled={isAsking}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <PhysicalButton disabled={isAsking || !text.trim()} onClick={() => void ask(text)}>
          {t(isAsking ? 'rag.searching' : 'tools.knowledge.ask')}
        </PhysicalButton>
      </div>
      {hasDocuments && !result && !isAsking && (
        <div className={classes.examples}>
          <span>{t('tools.knowledge.examples')}</span>
          {KNOWLEDGE_EXAMPLE_KEYS.map((key) => {
            const example = t(`tools.knowledge.example.${key}`)
            const askExample = () => {
              setText(example)
              void ask(example)
            }
            return (
              <TactileBadge key={key} onClick={askExample}>
                {example}
              </TactileBadge>
            )
          })}
        </div>
      )}
      <div aria-live="polite">
        {isAsking && <p className={classes.note}>{t('rag.searching')}</p>}
        {result && (
          <div className={classes.answer}>
            <PhosphorText variant="heading" component="h2">
              {t('tools.knowledge.answer')}
            </PhosphorText>
            <div className={classes.answerText}>
              <MarkdownText content={result.answer} />
            </div>
          </div>
        )}
      </div>
      {error && (
        <p role="alert" className={classes.failure}>
          {error}
        </p>
      )}
      {result && <Sources {...result} />}
    </section>
  )
}

function Sources({ results }: RagQueryResult) {
  const { t } = useI18n()
  return (
    <div className={classes.sourceList}>
      <PhosphorText variant="heading" component="h3">
        {t('rag.sources')} {results.length}
      </PhosphorText>
      <ol className={classes.sources}>
        {results.map(({ documentId, fileName, content, similarity }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a passage may be there twice, and the list never changes
          <li key={`${documentId}:${index}`}>
            <div className={classes.source}>
              <strong>{fileName}</strong>
              {similarity > 0 && (
                <span>{t('tools.knowledge.similarity', { percent: Math.round(similarity * 100) })}</span>
              )}
            </div>
            <p>{content.length > EXCERPT_LENGTH ? `${content.slice(0, EXCERPT_LENGTH)}…` : content}</p>
          </li>
        ))}
      </ol>
    </div>
  )
}
