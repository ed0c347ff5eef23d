import { splitSyllable } from './jamo.ts'

/** How a word ends when it is spoken: it decides between two forms of a particle. */
type FinalSound = 'vowel' | 'rieul' | 'consonant'

const PAIRED_PARTICLES: ReadonlyMap<string, readonly FinalSound[]> = new Map(
  (
    [
      ['을 은 이 과 이랑 이나 이야 이라 이라고 이라는 이란 이에요 과는', ['consonant', 'rieul']],
      ['를 는 가 와 랑 나 야 라 라고 라는 란 예요 와는', ['vowel']],
      ['으로 으로는 으로도 으로써 으로서', ['consonant']],
      ['로 로는 로도 로써 로서', ['vowel', 'rieul']],
    ] as const
  ).flatMap(([particles, sounds]) => particles.split(' ').map((particle) => [particle, sounds] as const)),
)

export function finalSoundOfHangul(word: string): FinalSound | null {
  const final = splitSyllable(word.slice(-1))?.[2]
  if (final === undefined) return null
  if (final === '') return 'vowel'
  return final === 'ㄹ' ? 'rieul' : 'consonant'
}

/** Its letters are spoken one by one, by their Korean names. */
export function finalSoundOfAcronym(acronym: string): FinalSound {
  const last = acronym.slice(-1).toUpperCase()
  if (last === 'L' || last === 'R') return 'rieul'
  return last === 'M' || last === 'N' ? 'consonant' : 'vowel'
}

/** Of whatever a text names; null where it can't be told, as of most words in Latin letters. */
export function finalSoundOf(name: string): FinalSound | null {
  // 영, 일, 이, 삼, 사 and so on; ten, a hundred and their like end in a consonant as zero does.
  if (/\d$/.test(name)) return finalSoundOfHangul('영일이삼사오육칠팔구'.charAt(Number(name.slice(-1))))
  return /(^|[^A-Za-z])[A-Z]{2,}$/.test(name) ? finalSoundOfAcronym(name) : finalSoundOfHangul(name)
}

/** Null for a particle that is the same after every sound. */
export function particleAgrees(particle: string, sound: FinalSound): boolean | null {
  return PAIRED_PARTICLES.get(particle)?.includes(sound) ?? null
}
