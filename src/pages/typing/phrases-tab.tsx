import { IconTrash } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import type { TextKey } from '../../shared/texts/text-key.ts'
import type { LearnedTextSource, PersonalPhraseEntry } from '../../shared/typing/input-telemetry.ts'
import type { SuggestionHistoryItem } from '../../shared/typing/suggestion-state.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useDeferredDelete, withoutHidden } from '../tools/use-deferred-delete.ts'
import { IconButton } from '../ui/icon-button.tsx'
import { AcceptRateTile } from './activity-tabs.tsx'
import { grouped } from './chart-series.ts'
import { Hint, Section, StatTile, TileRow } from './charts.tsx'
import classes from './insights.module.css'
import type { useInputInsights } from './use-input-insights.ts'

const PHRASES_SHOWN = 40
const PREFIX_SHOWN = 40

const SOURCE_LABELS: Record<LearnedTextSource, TextKey> = {
  typed: 'input.insights.tabs.keyboard',
  zared: 'record.mode.dictation',
  suggestion: 'input.insights.suggestions',
  clipboard: 'settings.insertClipboard',
}

export function PhrasesTab({ insights }: { insights: ReturnType<typeof useInputInsights> }) {
  const { t, formatRelativeDate } = useI18n()
  const { summary, telemetry, phrases, refresh } = insights
  const { hidden, remove } = useDeferredDelete()
  const visible = withoutHidden(phrases, hidden).slice(0, PHRASES_SHOWN)
  const suggestions = summary?.suggestions
  const collectedAt = telemetry?.lastSnapshotAt ?? 0

  const deletePhrase = ({ id }: PersonalPhraseEntry) =>
    remove({
      id,
      commit: async () => (await desktopApi.inputTelemetry.deletePhrase({ id })).success,
      onCommitted: () => void refresh(),
    })

  return (
    <>
      <Section title={t('input.insights.suggestions')}>
        <TileRow>
          <StatTile label={t('input.insights.suggestionsTotal')} value={grouped(suggestions?.total ?? 0)} />
          <StatTile label={t('input.insights.suggestionsAccepted')} value={grouped(suggestions?.accepted ?? 0)} />
          <AcceptRateTile summary={summary} />
          <StatTile
            label={t('input.insights.avgLatency')}
            value={String(suggestions?.avgLatencyMs ?? '—')}
            unit={t('input.unit.ms')}
          />
        </TileRow>
      </Section>
      <SuggestionHistory />
      <Section title={t('input.phrases.title')}>
        <Hint>{t('input.phrases.description')}</Hint>
        {visible.length === 0 && <Hint>{t('input.phrases.empty')}</Hint>}
        <ul className={classes.list}>
          {visible.map((entry) => (
            <li key={entry.id} className={classes.row}>
              <span className={classes.line} title={entry.phrase}>
                {entry.phrase}
              </span>
              <span className={classes.meta}>
                {t('input.phrases.metadata', {
                  source: t(SOURCE_LABELS[entry.source]),
                  count: entry.count,
                  app: entry.appName ?? t('input.phrases.appUnknown'),
                })}
              </span>
              <IconButton label={t('input.phrases.delete')} danger onClick={() => deletePhrase(entry)}>
                <IconTrash size={16} />
              </IconButton>
            </li>
          ))}
        </ul>
      </Section>
      <Hint>
        {t('input.insights.samplesNote', { count: summary?.sampleCount ?? 0 })}
        {collectedAt > 0 && ` ${t('input.insights.collectedAt', { at: formatRelativeDate(collectedAt) })}`}
      </Hint>
    </>
  )
}

function SuggestionHistory() {
  const { t } = useI18n()
  const [history, setHistory] = useState<readonly SuggestionHistoryItem[]>([])
  useEffect(() => whenAnswered(desktopApi.suggestion.getHistory({ limit: 20 }), setHistory), [])
  return (
    <Section title={t('input.insights.suggestionHistory')}>
      {history.length === 0 && <Hint>{t('input.insights.noSuggestions')}</Hint>}
      <ul className={classes.list}>
        {history.map(({ id, accepted, appName, latencyMs, prefixText, suggestionText }) => (
          <li key={id} className={classes.suggestion}>
            <span className={classes.meta}>
              <span data-accepted={accepted || undefined}>
                {t(accepted ? 'input.insights.accepted' : 'input.insights.notAccepted')}
              </span>
              <span>{appName ?? '—'}</span>
              {latencyMs !== null && <span>{latencyMs}ms</span>}
            </span>
            <span className={classes.line}>
              {prefixText.slice(-PREFIX_SHOWN)} → {suggestionText}
            </span>
          </li>
        ))}
      </ul>
    </Section>
  )
}
