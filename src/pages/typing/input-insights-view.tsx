import { type ReactNode, useState } from 'react'
import { openSettings } from '../navigation/window-events.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SegmentControl } from '../ui/segment-control.tsx'
import { AppsTab, KeyboardTab, MouseTab, OverviewTab } from './activity-tabs.tsx'
import { grouped } from './chart-series.ts'
import { Hint } from './charts.tsx'
import { GraphTab } from './graph-tab.tsx'
import classes from './insights.module.css'
import { PhrasesTab } from './phrases-tab.tsx'
import { useInputInsights } from './use-input-insights.ts'

const RANGES = [7, 14, 30]
const INSIGHT_TABS = ['overview', 'keyboard', 'mouse', 'apps', 'phrases', 'graph'] as const
type InsightTab = (typeof INSIGHT_TABS)[number]

/** What was counted and learned while the user typed, with the way to delete it. */
export function InputInsightsView() {
  const { t } = useI18n()
  const [days, setDays] = useState(7)
  const [tab, setTab] = useState<InsightTab>('overview')
  const insights = useInputInsights(days)
  const { telemetry, summary, loading } = insights

  if (!telemetry) {
    return (
      <p role="status" className={classes.hint}>
        {t(loading ? 'common.loading' : 'tools.insights.loadFailed')}
      </p>
    )
  }
  if (!telemetry.enabled) {
    return (
      <div className={classes.disabled}>
        <Hint>{t('input.insights.disabledHint')}</Hint>
        <PhysicalButton onClick={() => openSettings('input')}>{t('tools.insights.openSettings')}</PhysicalButton>
      </div>
    )
  }

  const bodies: Record<InsightTab, () => ReactNode> = {
    overview: () => <OverviewTab summary={summary} days={days} />,
    keyboard: () => <KeyboardTab summary={summary} days={days} />,
    mouse: () => <MouseTab summary={summary} days={days} />,
    apps: () => <AppsTab summary={summary} />,
    phrases: () => <PhrasesTab insights={insights} />,
    graph: () => <GraphTab phrases={insights.phrases} />,
  }
  return (
    <>
      <div className={classes.header}>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out in this row */}
        <div role="group" aria-label={t('input.insights.rangeLabel')} className={classes.ranges}>
          {RANGES.map((range) => (
            <PhysicalButton
              key={range}
              size="sm"
              selected={range === days}
              aria-pressed={range === days}
              onClick={() => setDays(range)}
            >
              {t('input.insights.rangeDays', { days: range })}
            </PhysicalButton>
          ))}
        </div>
        <span className={classes.meta}>
          {t('input.insights.headerSummary', {
            days: summary?.days ?? days,
            keys: grouped(summary?.totals.keystrokes ?? 0),
            apps: summary?.topApps.length ?? 0,
            count: summary?.topApps.length ?? 0,
          })}
        </span>
      </div>
      <div className={classes.tabs}>
        <SegmentControl
          size="small"
          ariaLabel={t('input.kbView.insights')}
          options={INSIGHT_TABS.map((id) => ({ value: id, label: t(`input.insights.tabs.${id}`) }))}
          value={tab}
          onChange={setTab}
        />
      </div>
      <div role="tabpanel" aria-label={t(`input.insights.tabs.${tab}`)}>
        {bodies[tab]()}
      </div>
    </>
  )
}
