import { useI18n } from '../texts/i18n.tsx'
import { InputInsightsView } from '../typing/input-insights-view.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'

export function KnowledgeBasePage() {
  const { t } = useI18n()
  return (
    <Page>
      <PageHeader title={t('input.kbView.insights')} />
      <InputInsightsView />
    </Page>
  )
}
