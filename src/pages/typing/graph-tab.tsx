import { TextInput } from '@mantine/core'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type {
  PersonalGraphQueryResult,
  PersonalGraphStats,
  PersonalPhraseEntry,
} from '../../shared/typing/input-telemetry.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { isImeComposingEvent } from '../ui/typing-target.ts'
import { Hint, Section, StatTile, TileRow } from './charts.tsx'
import classes from './insights.module.css'

const NEIGHBOURS_SHOWN = 4
const RECENT_SHOWN = 8

/** How the learned sentences hang together. Read anew whenever the phrases are. */
export function GraphTab({ phrases }: { phrases: readonly PersonalPhraseEntry[] }) {
  const { t } = useI18n()
  const [stats, setStats] = useState<PersonalGraphStats | null>(null)
  const kindText = (kind: string) => t(kind === 'follows' ? 'input.graph.kindFollows' : 'input.graph.kindShares')

  // biome-ignore lint/correctness/useExhaustiveDependencies: they may hang together in another way now
  useEffect(() => {
    let isOvertaken = false
    whenAnswered(desktopApi.inputTelemetry.getGraph(), (answer) => {
      if (!isOvertaken) setStats(answer)
    })
    return () => {
      isOvertaken = true
    }
  }, [phrases])

  return (
    <>
      <Hint>{t('input.graph.description')}</Hint>
      <TileRow>
        <StatTile label={t('input.graph.nodes')} value={String(stats?.nodes ?? 0)} />
        <StatTile label={t('input.graph.followsEdges')} value={String(stats?.followsEdges ?? 0)} />
        <StatTile label={t('input.graph.sharesEdges')} value={String(stats?.sharesTermsEdges ?? 0)} />
      </TileRow>
      <GraphSearch kindText={kindText} />
      <Section title={t('input.graph.topEdges')}>
        {!stats?.topEdges.length && <Hint>{t('input.graph.empty')}</Hint>}
        <ul className={classes.list}>
          {stats?.topEdges.map(({ from, to, kind, weight }) => (
            <li key={`${kind} ${from} ${to}`} className={classes.row}>
              <span className={classes.kind}>{kindText(kind)}</span>
              <span className={classes.line} title={`${from} → ${to}`}>
                {from} → {to}
              </span>
              <span className={classes.meta}>{weight}×</span>
            </li>
          ))}
        </ul>
      </Section>
      <Section title={t('input.graph.recentNodes')}>
        {!stats?.recentNodes.length && <Hint>{t('input.chart.noData')}</Hint>}
        <ul className={classes.list}>
          {stats?.recentNodes.slice(0, RECENT_SHOWN).map(({ text, count, appName }) => (
            <li key={text} className={classes.row}>
              <span className={classes.line}>{text}</span>
              <span className={classes.meta}>
                {count}× · {appName ?? '—'}
              </span>
            </li>
          ))}
        </ul>
      </Section>
    </>
  )
}

function GraphSearch({ kindText }: { kindText: (kind: string) => string }) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [result, setResult] = useState<PersonalGraphQueryResult | null>(null)
  const latest = useRef(0)
  const search = () => {
    latest.current += 1
    const number = latest.current
    whenAnswered(desktopApi.inputTelemetry.queryGraph({ text }), (answer) => {
      if (number === latest.current) setResult(answer)
    })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !isImeComposingEvent(event)) search()
  }
  return (
    <>
      <div className={classes.search}>
        <TextInput
          label={t('input.graph.searchLabel')}
          placeholder={t('input.graph.searchPlaceholder')}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <PhysicalButton onClick={search}>{t('input.graph.searchAction')}</PhysicalButton>
      </div>
      {result?.anchors.length === 0 && <Hint>{t('unifiedSearch.noResultsTitle')}</Hint>}
      {result !== null && result.anchors.length > 0 && (
        <Section title={t('input.graph.neighbors')}>
          <ul className={classes.list}>
            {result.anchors.map((anchor) => (
              <li key={anchor.text} className={classes.suggestion}>
                <span>{anchor.text}</span>
                {result.neighbors.slice(0, NEIGHBOURS_SHOWN).map((neighbour) => (
                  <span key={`${neighbour.kind} ${neighbour.text}`} className={classes.meta}>
                    → {neighbour.text} ({kindText(neighbour.kind)} · {neighbour.weight})
                  </span>
                ))}
              </li>
            ))}
          </ul>
        </Section>
      )}
    </>
  )
}
