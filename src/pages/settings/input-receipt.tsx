import { joinSentences } from '../../shared/texts/join-sentences.ts'
import type { InputPrivacyReceipt, InputTelemetryState } from '../../shared/typing/input-telemetry.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { SettingNote } from './setting-note.tsx'
import classes from './settings.module.css'

interface PrivacyReceiptProps {
  receipt: InputPrivacyReceipt | null
  isUnavailable: boolean
}

/** What is kept now, and for how long. */
export function PrivacyReceipt({ receipt, isUnavailable }: PrivacyReceiptProps) {
  const { t, locale } = useI18n()
  const days = (count: number) => t('input.privacy.days', { days: count })
  const rows = receipt && {
    activityRetention: days(receipt.retention.activityDays),
    typingSamplesRetention: days(receipt.retention.typingSamplesDays),
    suggestionRetention: days(receipt.retention.suggestionDays),
    learnedRetention: t('input.privacy.untilDeleted'),
    activityBuckets: receipt.counts.activityBuckets.toLocaleString(locale),
    typingSamples: receipt.counts.typingSamples.toLocaleString(locale),
    personalPhrases: receipt.counts.personalPhrases.toLocaleString(locale),
    suggestions: receipt.counts.suggestions.toLocaleString(locale),
  }
  return (
    <div className={classes.receipt}>
      <PhosphorText variant="label" component="h4">
        {t('input.privacy.title')}
      </PhosphorText>
      <PhosphorText variant="small" component="p">
        {joinSentences(
          t(receipt?.localOnly === false ? 'input.privacy.remoteModel' : 'input.privacy.localOnly'),
          t('input.privacy.rawKeys'),
        )}
      </PhosphorText>
      {rows && (
        <dl>
          {(Object.keys(rows) as (keyof typeof rows)[]).map((name) => (
            <div key={name}>
              <dt>{t(`input.privacy.${name}`)}</dt>
              <dd>{rows[name]}</dd>
            </div>
          ))}
        </dl>
      )}
      {isUnavailable && <SettingNote>{t('input.privacy.unavailable')}</SettingNote>}
    </div>
  )
}

type Snapshot = NonNullable<InputTelemetryState['lastSnapshot']>

/** Shows at once whether the field that the user is in can be read. */
export function LiveCheck({ snapshot }: { snapshot: Snapshot | null }) {
  const { t } = useI18n()
  const isReadable = snapshot?.editable === true && !snapshot.isPassword
  const verdict = ({ isPassword, appName, textLength }: Snapshot) => {
    if (isPassword) return t('input.diagnostics.password')
    if (!isReadable) return t('input.diagnostics.notReadable')
    return t('input.diagnostics.readable', {
      source: appName ?? t('input.diagnostics.unknownApp'),
      length: textLength,
    })
  }
  return (
    <div className={classes.receipt}>
      <PhosphorText variant="label" component="h4">
        {t('input.diagnostics.title')}
      </PhosphorText>
      <PhosphorText variant="small" component="p">
        {snapshot
          ? t('input.diagnostics.app', { app: snapshot.appName ?? t('input.diagnostics.unknownApp') })
          : t('input.diagnostics.noSnapshot')}
      </PhosphorText>
      {snapshot && <SettingNote tone={isReadable ? 'success' : 'warning'}>{verdict(snapshot)}</SettingNote>}
      {snapshot?.composing && <SettingNote>{t('input.diagnostics.composing')}</SettingNote>}
      {snapshot?.caretFallback && snapshot.editable && (
        <SettingNote>{t('input.diagnostics.caretFallback')}</SettingNote>
      )}
    </div>
  )
}
