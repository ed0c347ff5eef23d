import { TextInput } from '@mantine/core'
import { useEffect, useRef, useState } from 'react'
import { writesText } from '../../shared/language/writing-models.ts'
import type { SuggestionConfigPatch, SuggestionState } from '../../shared/typing/suggestion-state.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { TactileBadge } from '../ui/tactile-badge.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowSelect, SettingRow, SwitchRow } from './setting-rows.tsx'
import classes from './settings.module.css'

const NUMBER_FIELDS = {
  triggerDelayMs: 'input.suggestion.delay',
  minPrefixChars: 'input.suggestion.minPrefix',
  requestTimeoutMs: 'input.suggestion.timeout',
} as const
type NumberField = keyof typeof NUMBER_FIELDS

interface SuggestionSettingsProps {
  state: SuggestionState | null
  hasConsent: boolean
  configure: (patch: SuggestionConfigPatch) => void
  refresh: () => Promise<void>
}

export function SuggestionSettings({ state, hasConsent, configure, refresh }: SuggestionSettingsProps) {
  const { t } = useI18n()
  const [models, setModels] = useState<readonly string[]>([])
  useEffect(
    () =>
      whenAnswered(desktopApi.llm.getModels(), (list) => setModels(list.map(({ name }) => name).filter(writesText))),
    [],
  )
  const modelId = state?.modelId ?? ''
  const isOn = state?.enabled === true
  return (
    <>
      <SwitchRow
        label={t('input.suggestion.enabled')}
        description={
          hasConsent
            ? t(state?.modelAvailable ? 'input.suggestion.modelReady' : 'input.suggestion.modelMissing')
            : t('input.suggestion.needsConsent', { setting: t('input.consent.collect') })
        }
        checked={isOn}
        disabled={!hasConsent}
        onChange={(enabled) => configure({ enabled })}
      />
      {(Object.keys(NUMBER_FIELDS) as NumberField[]).map((field) => (
        <NumberRow key={field} field={field} stored={state?.[field]} isDisabled={!isOn} refresh={refresh} />
      ))}
      <SettingRow
        label={t('settings.llm.activeModel')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            disabled={!isOn}
            value={modelId}
            // The one in effect too: while the server is off, none is known to be installed.
            data={[...new Set(['', modelId, ...models])].map((name) => ({
              value: name,
              label: name || t('input.suggestion.modelDefault'),
            }))}
            onChange={(name) => configure({ modelId: name || null })}
          />
        )}
      />
      <SwitchRow
        label={t('input.suggestion.overlayInteractive')}
        checked={state?.overlayInteractive !== false}
        disabled={!isOn}
        onChange={(overlayInteractive) => configure({ overlayInteractive })}
      />
      <SettingRow
        label={t('input.suggestion.onScreenLabel')}
        description={t('input.suggestion.keyHint')}
        control={() => (
          <>
            {state?.generating && <SettingNote tone="warning">{t('input.suggestion.generating')}</SettingNote>}
            <TactileBadge tone={state?.visible ? 'accent' : undefined}>
              {t(state?.visible ? 'input.suggestion.onScreen' : 'input.suggestion.offScreen')}
            </TactileBadge>
          </>
        )}
      />
      <div className={classes.feedbackLine}>
        <PhysicalButton disabled={!isOn} onClick={() => void desktopApi.suggestion.requestNow()}>
          {t('input.suggestion.requestNow')}
        </PhysicalButton>
        <SettingNote>
          {t('input.suggestion.usage', { requests: state?.requestsToday ?? 0, budget: state?.dailyBudget ?? 0 })}
          {typeof state?.lastLatencyMs === 'number' &&
            ` · ${t('input.suggestion.latency', { ms: state.lastLatencyMs })}`}
        </SettingNote>
      </div>
      {state?.lastSkipReason && (
        <SettingNote>{t('input.suggestion.lastSkip', { reason: state.lastSkipReason })}</SettingNote>
      )}
    </>
  )
}

interface NumberRowProps {
  field: NumberField
  stored: number | undefined
  isDisabled: boolean
  refresh: () => Promise<void>
}

/** Saves when it is left, and then shows the value in effect. What is being typed is never overwritten. */
function NumberRow({ field, stored, isDisabled, refresh }: NumberRowProps) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const shown = useRef<number>(undefined)
  const show = (value: number | undefined) => {
    shown.current = value
    setText(value === undefined ? '' : String(value))
  }
  useEffect(() => {
    if (stored === undefined || stored === shown.current) return
    shown.current = stored
    setText(String(stored))
  }, [stored])

  const commit = async () => {
    const value = Number(text)
    if (!text.trim() || !Number.isFinite(value)) {
      show(shown.current)
      return
    }
    const answer = await desktopApi.suggestion.setConfig({ [field]: Math.round(value) }).catch(() => null)
    if (answer?.success) show(answer.data[field])
    await refresh()
  }
  return (
    <SettingRow
      label={t(NUMBER_FIELDS[field])}
      control={(labelId) => (
        <TextInput
          className={classes.field}
          inputMode="numeric"
          aria-labelledby={labelId}
          disabled={isDisabled}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
          onBlur={() => void commit()}
        />
      )}
    />
  )
}
