import type { TextKey } from '../../shared/texts/text-key.ts'
import type { InputActivityBucket, InputInsightsSummary } from '../../shared/typing/input-telemetry.ts'
import { pixelsToMeters } from '../../shared/typing/insights.ts'
import { useI18n } from '../texts/i18n.tsx'
import {
  dailyLabelSpacing,
  dailySeries,
  dailyTravelSeries,
  grouped,
  hourlySeries,
  monthAndDay,
} from './chart-series.ts'
import { BarChart, Hint, Section, ShareBar, StatTile, TileRow } from './charts.tsx'
import classes from './insights.module.css'

interface TabProps {
  summary: InputInsightsSummary | null
  days: number
}

const TOTAL_LABELS = {
  chars: 'input.insights.wordChars',
  keystrokes: 'input.insights.keystrokes',
  words: 'input.insights.words',
  sentences: 'input.insights.sentences',
  backspaces: 'input.insights.backspaces',
  shortcuts: 'input.insights.shortcuts',
  clicks: 'input.insights.clicks',
  doubleClicks: 'input.insights.doubleClicks',
  scrollTicks: 'input.insights.scrollTicks',
} satisfies Partial<Record<keyof InputActivityBucket, TextKey>>

function TotalTiles({ summary, of }: Pick<TabProps, 'summary'> & { of: (keyof typeof TOTAL_LABELS)[] }) {
  const { t } = useI18n()
  return of.map((counter) => (
    <StatTile key={counter} label={t(TOTAL_LABELS[counter])} value={grouped(summary?.totals[counter] ?? 0)} />
  ))
}

export function OverviewTab({ summary, days }: TabProps) {
  const { t } = useI18n()
  const { averages, peakDay } = summary ?? {}
  const perDay = ['keystrokes', 'words', 'clicks', 'backspaces'] as const
  return (
    <>
      <TileRow>
        <TotalTiles summary={summary} of={['keystrokes', 'clicks', 'words']} />
        <StatTile label={t('input.insights.chars')} value={grouped(summary?.totals.chars ?? 0)} />
        <TotalTiles summary={summary} of={['sentences']} />
        <StatTile
          label={t('input.insights.activeMinutes')}
          value={String(averages?.activeMinutes ?? 0)}
          unit={t('input.unit.perDay')}
        />
        <StatTile
          label={t('input.insights.mouseDistance')}
          value={String(averages?.mouseDistanceMeters ?? 0)}
          unit={t('input.unit.perDayMeters')}
        />
        <StatTile label={t('input.insights.activeDays')} value={String(summary?.activeDays ?? 0)} />
        <StatTile label={t('input.insights.streak')} value={String(summary?.longestStreakDays ?? 0)} />
        <StatTile
          label={t('input.insights.peakDay')}
          value={peakDay ? monthAndDay(peakDay.date) : '—'}
          unit={peakDay ? grouped(peakDay.keystrokes) : undefined}
        />
        <StatTile label={t('input.insights.phrases')} value={String(summary?.phraseCount ?? 0)} />
        <AcceptRateTile summary={summary} />
      </TileRow>
      <Section title={t('input.insights.dailyTitle')}>
        <BarChart bars={dailySeries(summary, 'keystrokes')} labelEvery={dailyLabelSpacing(days)} />
      </Section>
      <Section title={t('input.insights.perDayAverage')}>
        <TileRow>
          {perDay.map((counter) => (
            <StatTile
              key={counter}
              label={t(TOTAL_LABELS[counter])}
              value={grouped(averages?.[counter] ?? 0)}
              unit={t('input.unit.perDay')}
            />
          ))}
        </TileRow>
      </Section>
    </>
  )
}

export function AcceptRateTile({ summary }: Pick<TabProps, 'summary'>) {
  const { t } = useI18n()
  const percent = Math.round((summary?.suggestions.acceptRate ?? 0) * 100)
  return <StatTile label={t('input.insights.acceptRate')} value={String(percent)} unit={t('input.unit.percent')} />
}

export function KeyboardTab({ summary, days }: TabProps) {
  const { t } = useI18n()
  const flowWindows = summary?.flowWindows ?? []
  const hourText = (hour: number) => t('input.flow.hour', { hour })
  const hours = (summary?.topHours ?? []).slice(0, 3).map(({ hour }) => hourText(hour))
  return (
    <>
      <TileRow>
        <TotalTiles summary={summary} of={['keystrokes', 'chars', 'words', 'sentences', 'backspaces', 'shortcuts']} />
      </TileRow>
      <Section title={t('input.insights.hourlyTitle')}>
        <BarChart bars={hourlySeries(summary)} labelEvery={2} />
      </Section>
      <Section title={t('input.flow.title')}>
        <TileRow>
          <StatTile
            label={t('input.friction.title')}
            value={t('input.friction.value', { count: grouped(summary?.friction.editsPer100Chars ?? 0) })}
            unit={t(`input.friction.band.${summary?.friction.band ?? 'steady'}`)}
          />
        </TileRow>
        {flowWindows.length === 0 && <Hint>{t('input.flow.empty')}</Hint>}
        <ul className={classes.list}>
          {flowWindows.map(({ hour, score, activeMinutes, frictionRate }) => (
            <li key={hour} className={classes.row}>
              <span className={classes.line}>{hourText(hour)}</span>
              <span className={classes.meta}>
                {t('input.flow.window', {
                  score,
                  minutes: Math.round(activeMinutes),
                  friction: Math.round(frictionRate * 100),
                })}
              </span>
            </li>
          ))}
        </ul>
      </Section>
      <Section title={t('input.insights.wordsDailyTitle')}>
        <BarChart bars={dailySeries(summary, 'words')} labelEvery={dailyLabelSpacing(days)} tone="light" />
      </Section>
      <Hint>{t('input.insights.topHoursHint', { hours: hours.join(', ') })}</Hint>
    </>
  )
}

export function MouseTab({ summary, days }: TabProps) {
  const { t } = useI18n()
  return (
    <>
      <TileRow>
        <TotalTiles summary={summary} of={['clicks', 'doubleClicks', 'scrollTicks']} />
        <StatTile
          label={t('input.insights.mouseDistanceTotal')}
          value={grouped(Math.round(pixelsToMeters(summary?.totals.mouseDistancePx ?? 0) * 10) / 10)}
          unit={t('input.unit.meters')}
        />
      </TileRow>
      <Section title={t('input.insights.distanceDailyTitle')}>
        <BarChart bars={dailyTravelSeries(summary)} labelEvery={dailyLabelSpacing(days)} tone="light" />
      </Section>
      <Hint>{t('input.insights.mouseNote')}</Hint>
    </>
  )
}

export function AppsTab({ summary }: Pick<TabProps, 'summary'>) {
  const { t } = useI18n()
  const apps = summary?.topApps ?? []
  const total = apps.reduce((sum, { keystrokes }) => sum + keystrokes, 0)
  const quality = summary?.suggestionApps ?? []
  return (
    <>
      <Hint>{t('input.insights.appsHint')}</Hint>
      {apps.length === 0 && <Hint>{t('input.insights.empty')}</Hint>}
      <ul className={classes.list}>
        {apps.map(({ appName, keystrokes, clicks }) => (
          <ShareBar
            key={appName}
            label={appName}
            value={keystrokes}
            total={total}
            right={t('input.insights.appRow', { keystrokes, clicks })}
          />
        ))}
      </ul>
      <Section title={t('input.appQuality.title')}>
        {quality.length === 0 && <Hint>{t('input.appQuality.empty')}</Hint>}
        <ul className={classes.list}>
          {quality.map(({ appName, accepted, total: shown, acceptRate, avgLatencyMs }) => (
            <li key={appName} className={classes.row}>
              <span className={classes.line}>{appName}</span>
              <span className={classes.meta}>
                {t('input.appQuality.row', {
                  accepted,
                  total: shown,
                  rate: Math.round(acceptRate * 100),
                  latency: avgLatencyMs ?? '—',
                })}
              </span>
            </li>
          ))}
        </ul>
      </Section>
    </>
  )
}
