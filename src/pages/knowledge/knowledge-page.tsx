import { IconPlus } from '@tabler/icons-react'
import { useState } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { useDeferredDelete, withoutHidden } from '../tools/use-deferred-delete.ts'
import { InputInsightsView } from '../typing/input-insights-view.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { DocumentsSection } from './documents-section.tsx'
import { QuestionSection } from './question-section.tsx'
import { useDocuments } from './use-documents.ts'
import { useQuestion } from './use-question.ts'

export function KnowledgeBasePage() {
  const { t } = useI18n()
  const [view, setView] = useState<'kb' | 'insights'>('kb')
  const documents = useDocuments()
  const question = useQuestion()
  const { hidden, remove } = useDeferredDelete()
  const visible = withoutHidden(documents.list, hidden)
  const tabs = [
    { value: 'kb', label: t('input.kbView.knowledge') },
    { value: 'insights', label: t('input.kbView.insights') },
  ] as const

  const addButton = (
    <PhysicalButton
      tone="accent"
      leftSection={<IconPlus size={16} />}
      disabled={documents.isAdding}
      onClick={() => void documents.add()}
    >
      {t(documents.isAdding ? 'rag.adding' : 'rag.addDocument')}
    </PhysicalButton>
  )
  return (
    <Page>
      <PageHeader
        title={t('nav.knowledge')}
        description={t('tools.knowledge.description')}
        action={view === 'kb' && addButton}
      />
      <SegmentControl ariaLabel={t('nav.knowledge')} options={tabs} value={view} onChange={setView} />
      <div role="tabpanel" aria-label={tabs.find(({ value }) => value === view)?.label}>
        {view === 'insights' ? (
          <InputInsightsView />
        ) : (
          <>
            <QuestionSection question={question} hasDocuments={visible.length > 0} />
            <DocumentsSection documents={documents} visible={visible} remove={remove} addButton={addButton} />
          </>
        )}
      </div>
    </Page>
  )
}
