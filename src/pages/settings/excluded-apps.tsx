import { TextInput } from '@mantine/core'
import { type ReactNode, useEffect, useState } from 'react'
import { isAppExcluded } from '../../shared/typing/applications.ts'
import type { InputTelemetryState } from '../../shared/typing/input-telemetry.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import type { Flash } from './flash.ts'
import { SettingRow } from './setting-rows.tsx'
import classes from './settings.module.css'

interface ExcludedAppsProps {
  telemetry: InputTelemetryState | null
  flash: Flash
  refresh: () => Promise<void>
  /** What stands between the proposal and the list. */
  between: ReactNode
}

/** The applications in which nothing is read or counted, with a proposal when one can't be read anyway. */
export function ExcludedApps({ telemetry, flash, refresh, between }: ExcludedAppsProps) {
  const { t } = useI18n()
  const stored = (telemetry?.excludedApps ?? []).join(', ')
  const [text, setText] = useState(stored)
  useEffect(() => setText(stored), [stored])
  const proposal = telemetry?.exclusionRecommendation
  const listed = text
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)

  /** Answers the list as it is kept, which has its limits; null when it couldn't be kept. */
  const save = async (excludedApps: string[]): Promise<string[] | null> => {
    const answer = await desktopApi.suggestion.setConfig({ excludedApps }).catch(() => null)
    const state = answer?.success ? await desktopApi.inputTelemetry.getState().catch(() => null) : null
    if (!state?.success) return null
    setText(state.data.excludedApps.join(', '))
    await refresh()
    return state.data.excludedApps
  }
  const saveList = async () => {
    if (await save(listed)) flash(t('input.feedback.excludedSaved'))
    else flash(t('input.feedback.excludedFailed'), 'danger')
  }
  const exclude = async (app: string) => {
    const isSame = (name: string) => (other: string) => other.toLowerCase() === name.toLowerCase()
    const names = [...listed, app]
    const kept = await save(names.filter((name, index) => names.findIndex(isSame(name)) === index))
    if (kept && isAppExcluded(app, kept)) flash(t('input.feedback.recommendationSaved', { app }))
    else flash(t('input.feedback.recommendationFailed', { app }), 'danger')
  }

  return (
    <>
      {proposal && (
        <div className={classes.proposal}>
          {t('input.exclusion.recommendation', {
            app: proposal.appName,
            samples: proposal.samples,
            reason: t(`input.exclusion.reason.${proposal.reason}`),
          })}
          <PhysicalButton size="sm" onClick={() => void exclude(proposal.appName)}>
            {t('input.exclusion.addButton', { app: proposal.appName })}
          </PhysicalButton>
        </div>
      )}
      {between}
      <SettingRow
        label={t('input.consent.excludedApps')}
        description={t('input.consent.excludedAppsHint')}
        control={(labelId) => (
          <TextInput
            className={classes.field}
            aria-labelledby={labelId}
            placeholder={t('input.consent.excludedAppsPlaceholder')}
            spellCheck={false}
            disabled={!telemetry}
            value={text}
            onChange={(event) => setText(event.currentTarget.value)}
            onBlur={() => void saveList()}
          />
        )}
      />
    </>
  )
}
