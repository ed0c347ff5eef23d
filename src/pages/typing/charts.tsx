import { type ReactNode, useId } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { Tooltip } from '../ui/tooltip.tsx'
import { VisuallyHidden } from '../ui/visually-hidden.tsx'
import { type ChartBar, grouped } from './chart-series.ts'
import classes from './insights.module.css'

/** A bar at its widest, with the gap to the next. */
const BAR_SPACE = 26
/** Where each bar has a label: a date needs more. */
const LABELLED_BAR_SPACE = 38

interface BarChartProps {
  bars: readonly ChartBar[]
  height?: number
  format?: (value: number) => string
  labelEvery?: number
  tone?: 'accent' | 'light'
}

export function BarChart({ bars, height = 110, format = grouped, labelEvery = 1, tone = 'accent' }: BarChartProps) {
  const { t } = useI18n()
  const max = Math.max(1, ...bars.map(({ value }) => value))
  if (!bars.some(({ value }) => value > 0)) return <Hint>{t('input.chart.noData')}</Hint>
  const space = labelEvery === 1 ? LABELLED_BAR_SPACE : BAR_SPACE
  const style = { width: bars.length * space, '--bar-space': `${space}px` }
  return (
    <div className={classes.chart} data-tone={tone} style={style}>
      <p className={classes.chartMax}>{t('input.chart.max', { value: format(max) })}</p>
      <ul className={classes.bars} style={{ height }}>
        {bars.map(({ label, value, hint }) => (
          <Tooltip key={label} label={hint}>
            <li className={classes.barColumn}>
              <VisuallyHidden>{hint}</VisuallyHidden>
              <div
                className={classes.bar}
                data-empty={value === 0 || undefined}
                style={{ height: `${Math.max(2, (value / max) * 100)}%` }}
              />
            </li>
          </Tooltip>
        ))}
      </ul>
      <div className={classes.barLabels} aria-hidden="true">
        {bars.map(({ label }, index) => (
          <span key={label}>{index % labelEvery === 0 && <span>{label}</span>}</span>
        ))}
      </div>
    </div>
  )
}

interface ShareBarProps {
  label: string
  value: number
  total: number
  right?: string
}

export function ShareBar({ label, value, total, right }: ShareBarProps) {
  const percent = total > 0 ? Math.round((value / total) * 100) : 0
  return (
    <li className={classes.share}>
      <span className={classes.line}>{label}</span>
      <span className={classes.meta}>{right ?? `${percent}%`}</span>
      <div className={classes.shareTrack}>
        <div style={{ width: `${Math.max(2, percent)}%` }} />
      </div>
    </li>
  )
}

export function StatTile({ label, value, unit }: { label: string; value: string; unit?: string }) {
  return (
    <div className={classes.tile}>
      <dt>{label}</dt>
      <dd>
        {value}
        {unit && <small>{unit}</small>}
      </dd>
    </div>
  )
}

export function TileRow({ children }: { children: ReactNode }) {
  return <dl className={classes.tiles}>{children}</dl>
}

export function Section({ title, children }: { title: string; children: ReactNode }) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={classes.section}>
      <PhosphorText variant="label" component="h3" id={id}>
        {title}
      </PhosphorText>
      {children}
    </section>
  )
}

export function Hint({ children }: { children: ReactNode }) {
  return <p className={classes.hint}>{children}</p>
}
