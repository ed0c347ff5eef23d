import { mayBeIgnored } from '../../shared/correction/jamo-noise.ts'
import { configGet, configSet } from '../settings/config-service.ts'

const MOST_IGNORED_WORDS = 300

export function readIgnoredWords(): readonly string[] {
  return configGet('typoIgnoredWords')
}

export function ignoreWord(word: string): void {
  const ignored = readIgnoredWords()
  if (!mayBeIgnored(word) || ignored.some((entry) => entry.toLowerCase() === word.toLowerCase())) return
  configSet('typoIgnoredWords', [...ignored, word].slice(-MOST_IGNORED_WORDS))
}
