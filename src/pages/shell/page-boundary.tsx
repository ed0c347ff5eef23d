import { IconAlertTriangle } from '@tabler/icons-react'
import { Component, type ReactNode } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { Page } from '../ui/page.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'

interface PageBoundaryProps {
  /** Another navigation is another chance. */
  seq: number
  children: ReactNode
}

/** Keeps the rest of the window usable when a page can't be loaded or drawn. */
export class PageBoundary extends Component<PageBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidUpdate(before: PageBoundaryProps) {
    if (this.state.hasFailed && before.seq !== this.props.seq) this.setState({ hasFailed: false })
  }

  override render() {
    return this.state.hasFailed ? <FailedPage /> : this.props.children
  }
}

function FailedPage() {
  const { t } = useI18n()
  return (
    <Page>
      <EmptyStateCard
        icon={<IconAlertTriangle />}
        message={t('fileTranscription.error.unknown')}
        action={
          <PhysicalButton size="sm" onClick={() => window.location.reload()}>
            {t('common.retry')}
          </PhysicalButton>
        }
      />
    </Page>
  )
}
