import { configGet } from '../settings/config-service.ts'
import { systemLanguages } from '../system/system-languages.ts'

const TRADITIONAL = /^zh[-_](?:hant|tw|hk|mo)/i

/**
 * What the user probably speaks, the likeliest first: the program's language, the system's, English. Without regions,
 * but for "zh-Hant", which is written otherwise.
 */
export function spokenLanguages(): string[] {
  const languages = [configGet('language'), ...systemLanguages(), 'en']
  const codes = languages.map((language) =>
    TRADITIONAL.test(language) ? 'zh-Hant' : (language.toLowerCase().split(/[-_]/)[0] ?? ''),
  )
  return [...new Set(codes)].filter(Boolean)
}
