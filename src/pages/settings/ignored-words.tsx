import { IconX } from '@tabler/icons-react'
import { useCallback, useEffect, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import type { Flash } from './flash.ts'
import { SettingRow } from './setting-rows.tsx'
import classes from './settings.module.css'

const KEY = 'typoIgnoredWords'

/** The words that typo correction leaves alone since the user put them back. `readAt` changes when they may have. */
export function IgnoredWords({ readAt, flash }: { readAt: unknown; flash: Flash }) {
  const { t } = useI18n()
  const [words, setWords] = useState<readonly string[]>([])
  const read = useCallback(async () => {
    const answer = await desktopApi.config.get({ key: KEY }).catch(() => null)
    const kept = answer?.success && Array.isArray(answer.data) ? (answer.data as string[]) : []
    setWords(kept)
    return kept
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it says when to read again
  useEffect(() => void read(), [read, readAt])

  const forget = async (isForgotten: (word: string) => boolean) => {
    // Others may have come while the page was open.
    const value = (await read()).filter((word) => !isForgotten(word))
    const answer = await desktopApi.config.set({ key: KEY, value }).catch(() => null)
    if (!answer?.success) flash(t('input.feedback.clearFailed'), 'danger')
    await read()
  }

  if (words.length === 0) return null
  return (
    <SettingRow label={t('input.ignoredWords.title')} description={t('input.ignoredWords.hint')}>
      <div className={classes.words}>
        {words.map((word) => (
          <PhysicalButton
            key={word}
            size="sm"
            trailingIcon={<IconX size={12} />}
            aria-label={t('input.ignoredWords.forget', { word })}
            onClick={() => void forget((other) => other === word)}
          >
            {word}
          </PhysicalButton>
        ))}
        <PhysicalButton size="sm" tone="danger" onClick={() => void forget(() => true)}>
          {t('input.ignoredWords.forgetAll')}
        </PhysicalButton>
      </div>
    </SettingRow>
  )
}
