import { useEffect, useState } from 'react'
import type { ZaredCommandRule } from '../../shared/dictation/zared-command-policy.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'

const HANGUL = /\p{Script=Hangul}/u

/** Answers the words that choose a command while dictating, of several those in the user's language. */
export function useSpokenKeywords(): (instructionId: string) => string | undefined {
  const { locale } = useI18n()
  const [rules, setRules] = useState<readonly ZaredCommandRule[]>([])
  useEffect(
    () =>
      whenAnswered(desktopApi.zaredCommand.isEnabled(), (isEnabled) => {
        if (isEnabled) whenAnswered(desktopApi.zaredCommand.getAll(), setRules)
      }),
    [],
  )
  return (instructionId) => {
    const rule = rules.find((one) => one.instructionId === instructionId && one.enabled)
    const keywords = rule?.keywords.map(({ keyword }) => keyword) ?? []
    return keywords.findLast((keyword) => HANGUL.test(keyword) === (locale === 'ko')) ?? keywords[0]
  }
}
