import { isAllValidSyllables } from '../hangul/jamo.ts'
import { latinToHangul } from '../hangul/two-set-keyboard.ts'
import { isCommonHangulSyllable } from './common-syllables.ts'
import { PARTICLE_KEYS } from './particles.ts'

/** What the keys write in Korean mode, when that is at least so many syllables, all of them common. */
export function readCleanly(keys: string, leastSyllables = 1): string | null {
  const { text, complete } = latinToHangul(keys)
  const isClean = complete && isAllValidSyllables(text, isCommonHangulSyllable)
  return isClean && text.length >= leastSyllables ? text : null
}

/** The particle that these keys type, when they type one in whole syllables. */
export function readParticle(keys: string): string | null {
  if (!PARTICLE_KEYS.has(keys)) return null
  const { text, complete } = latinToHangul(keys)
  return complete ? text : null
}
