import { splitSyllable } from '../hangul/jamo.ts'
import { wordList } from './word-list.ts'

/** The keys that type particles and endings; in a few of them Shift matters. */
export const PARTICLE_KEYS: ReadonlySet<string> = wordList(`
  dms sms dl rk fmf dmf dml dp dptj dprp dpcj fh dmfh fhTj dmfhTj fhtj dmfhtj dhk rhk dlfkd fkd dmlfh eh aks qnxj
  Rkwl akwk whck ekfka qhek cufrja rkxdms rkxdmsrjs rkxdmsrj rkxdmsep rkxdl dlsk sk dlek dlf dlswl dlsrk dlsrjd
  dlsrjs dlfks fks ek fkrh dlfkrh fksms dlfksms sp dy dlrjs rjs rj rjdi rjek dpdms dpfmf dptjdms dptjeh dpdptj dpej
  dpeh dpaks dlfk fk dldk dk dlskak dmfhsms fhsms dmfheh fheh dhksms rhksms dprpsms dprpeh qnxjsms Rkwlsms Rkwleh
  aksdms akseh qheksms dlqslek qslek dla dldyd dldpdy dpdy dPdy dlwjs dlgn gkrh gotj gkf gks gksms gksek go gody
  gkrhtj gkrjsk gkwk gkwksk gkwksl gksmswl gksrk goTek goTdms goTwl goTdj goTdjdy gkqslek gkfl gkaus gksrjs ehlrh
  ehltj ehlf ehls ehlsms ehlsek ehl ehldj ehldjdy ehlqslek ehlaus skrh sktj sks sksms
`)

/** Counting words, by the keys that type them after a number. */
export const KOREAN_COUNTER_KEYS: ReadonlyMap<string, string> = new Map([
  ['tl', '시'],
  ['tlrks', '시간'],
  ['qns', '분'],
  ['ch', '초'],
  ['dlf', '일'],
  ['dnjf', '월'],
  ['sus', '년'],
  ['ro', '개'],
  ['qjs', '번'],
  ['qjsWo', '번째'],
  ['aud', '명'],
  ['cmd', '층'],
  ['wkd', '장'],
  ['wnf', '줄'],
  ['dnjs', '원'],
  ['gkf', '할'],
])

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

/** Null for a particle that is the same after every sound. */
export function particleAgrees(particle: string, sound: FinalSound): boolean | null {
  return PAIRED_PARTICLES.get(particle)?.includes(sound) ?? null
}
