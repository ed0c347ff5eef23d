import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { TypoRulesClient } from '../src/main/correction/typo-rules-client.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import { ENGLISH_MISSPELLINGS } from '../src/shared/correction/misspellings.ts'
import type { TypoCorrection } from '../src/shared/correction/typo-correction.ts'
import { hangulToLatin, latinToHangul } from '../src/shared/hangul/two-set-keyboard.ts'
import { readPackage } from './support/debian-texts.ts'
import { report } from './support/figures.ts'
import { Typist } from './support/typist.ts'

/**
 * Texts on which no rule was ever tuned: the Debian handbook and, as little of it is in Korean, the manuals of some
 * small programs and Debian's questions and answers. Rules are tried out on others, such as libreoffice-help-*,
 * gimp-help-*, gnome-user-docs and installation-guide-amd64.
 */
const HANDBOOK = {
  English: 'en-US',
  German: 'de-DE',
  Spanish: 'es-ES',
  French: 'fr-FR',
  Portuguese: 'pt-BR',
  Italian: 'it-IT',
  Vietnamese: 'vi-VN',
  'Dutch, without a dictionary': 'nl-NL',
}
const KOREAN_MANUALS = 'gedit-common gnome-boxes gnome-system-monitor brasero-common file-roller cheese-common'
const MOST_WORDS = 10_000
const MOST_SENTENCES = 500
/** As many texts as the program looks at. */
const MOST_LEARNED = 300
const HANGUL = /^[가-힣 ,.?!]+$/
const LATIN = /^[A-Za-z ,.?!']+$/
/** Mails and chats, written for this: there are none to be had. */
const messages = (language: string) =>
  readFileSync(join(import.meta.dirname, `texts/messages.${language}.txt`), 'utf8')
    .trim()
    .split('\n')

/** Words with each of the listed patterns. */
const KOREAN_MISSPELLINGS =
  '됬어요 안되요 되서 뵈요 괜찬아요 있읍니다 없읍니다 했읍니다 됐읍니다 금새 몇일 어떻해 왠만하면 웬지 희안하네 설겆이 역활 오랫만에 일일히 어의없네 궂이 문안하게 않하고 않되고 않돼 할께 갈께요 줄께 먹을께'

initInMemoryConfig({ language: 'ko' })
const rules = new TypoRulesClient()
const decisions: number[] = []
const inKoreanMode = (text: string) => latinToHangul(text).text

await countMended('English', [...ENGLISH_MISSPELLINGS.keys()], messages('en'))
await countMended('Korean', KOREAN_MISSPELLINGS.split(' '), messages('ko'))

const korean = [
  ...readPackage('debian-faq-ko', 'usr/share/doc/debian/FAQ/ko/*.html'),
  ...KOREAN_MANUALS.split(' ').flatMap((name) => readPackage(name, 'usr/share/help/ko/**/*.page')),
]
await countWrong('Korean', sample(korean, MOST_WORDS))
await countRight('Korean typed in English mode', sentences(korean, HANGUL), hangulToLatin)
for (const [name, folder] of Object.entries(HANDBOOK)) {
  const lines = readPackage('debian-handbook', `usr/share/doc/debian-handbook/html/${folder}/*.html`)
  await countWrong(name, sample(lines, MOST_WORDS))
  if (name === 'English') await countRight('English typed in Korean mode', sentences(lines, LATIN), inKoreanMode)
}
await countWrong('Korean mails and chats', messages('ko'))
await countRight('Korean mails and chats typed in English mode', messages('ko'), hangulToLatin)
await countRight('English mails and chats typed in Korean mode', messages('en'), inKoreanMode)
report('one decision at a pause', decisions)
process.exit(0)

/** Lines from all parts of a text, of about so many words. */
function sample(lines: string[], mostWords: number): string[] {
  const words = lines.reduce((sum, line) => sum + line.split(' ').length, 0)
  const step = Math.max(1, words / mostWords)
  return lines.filter((_, index) => Math.floor(index / step) !== Math.floor((index - 1) / step))
}

/** Types the lines with a pause inside and after each word, by somebody from whom some of the same lines were learned. */
async function countWrong(name: string, lines: string[]): Promise<void> {
  const learned = lines.filter((_, index) => index % 2 === 0).slice(0, MOST_LEARNED)
  const typist = new Typist(
    rules,
    learned.map((text) => ({ text, count: 3 })),
  )
  const counts = new Map<string, number>()
  for (const word of lines
    .join('\n')
    .toLowerCase()
    .match(/\p{L}+/gu) ?? [])
    counts.set(word, (counts.get(word) ?? 0) + 1)
  /** What a text has only once, and elsewhere as it becomes, is its own mistake. */
  const isMistake = ({ from, to }: TypoCorrection) =>
    counts.get(from.toLowerCase()) === 1 && (counts.get(to.toLowerCase()) ?? 0) > 1
  let mended = 0
  const examples = new Set<string>()
  const wrong = { words: 0, byLearning: 0, insideWords: 0 }
  let [words, pauses] = [0, 0]
  const rest = async (text: string, next = '') => {
    typist.startAnew(text)
    const found = await typist.rest()
    const corrections = found.filter((correction) => !isMistake(correction))
    mended += found.length - corrections.length
    for (const { from, to } of corrections) examples.add(`${from}${next && `|${next}`} → ${to}`)
    return corrections
  }
  for (const line of lines) {
    for (const { 0: word, index } of line.matchAll(/\S+/g)) {
      words += 1
      const corrections = await rest(`${line.slice(0, index + word.length)} `)
      const byLearning = corrections.filter(({ source }) => source === 'vocabulary').length
      wrong.words += corrections.length - byLearning
      wrong.byLearning += byLearning
      if (word.length < 3) continue
      pauses += 1
      const middle = 1 + (words % (word.length - 1))
      wrong.insideWords += (await rest(line.slice(0, index + middle), word.slice(middle))).length
    }
  }
  decisions.push(...typist.decisions)
  const rate = (count: number, all: number) => ((count / all) * 10_000).toFixed(2)
  process.stdout.write(
    `${`${name}: wrong changes in 10,000 words`.padEnd(64)} ${rate(wrong.words, words)}, with learning on ${rate(wrong.words + wrong.byLearning, words)} (of ${words}); in 10,000 pauses inside words ${rate(wrong.insideWords, pauses)}${mended ? `; mistakes of the text mended: ${mended}` : ''}\n`,
  )
  if (examples.size > 0) process.stdout.write(`  ${[...examples].slice(0, 12).join(', ')}\n`)
}

/** Types each misspelling at the end of each message, and rests. */
async function countMended(name: string, misspelled: readonly string[], lines: readonly string[]): Promise<void> {
  const typist = new Typist(rules)
  const begun = lines.filter((line) => line.split(' ').length > 4).map((line) => line.replace(/[.?!]$/, ''))
  const stayed = new Map<string, number>()
  for (const word of misspelled) {
    for (const words of begun) {
      typist.startAnew(`${words} ${word} `)
      if ((await typist.rest()).length === 0) stayed.set(word, (stayed.get(word) ?? 0) + 1)
    }
  }
  const all = misspelled.length * begun.length
  const mended = all - [...stayed.values()].reduce((sum, count) => sum + count, 0)
  process.stdout.write(
    `${`Listed misspellings mended in ${name} sentences`.padEnd(64)} ${((100 * mended) / all).toFixed(1)} % of ${all}\n`,
  )
  const most = [...stayed].sort(([, a], [, b]) => b - a).slice(0, 12)
  if (most.length > 0) process.stdout.write(`  left: ${most.map(([word, count]) => `${word} ${count}×`).join(', ')}\n`)
}

function sentences(lines: string[], pattern: RegExp): string[] {
  const all = lines.flatMap((line) => line.split(/(?<=[.?!])\s+/)).map((each) => each.trim())
  return sample(
    [...new Set(all)].filter(
      (each) => pattern.test(each) && /^[^.?!]+[.?!]$/.test(each) && each.split(' ').length >= 3,
    ),
    Number.POSITIVE_INFINITY,
  ).slice(0, MOST_SENTENCES)
}

/** Types whole sentences in the wrong mode, with a short rest after each word and a longer one at the end. */
async function countRight(name: string, meant: string[], inWrongMode: (text: string) => string): Promise<void> {
  const typist = new Typist(rules)
  const lost = new Map<string, number>()
  let [right, rightWords, words] = [0, 0, 0]
  for (const sentence of meant) {
    typist.startAnew()
    for (const word of inWrongMode(sentence).split(' ')) {
      typist.text += `${word} `
      await typist.rest(false)
    }
    await typist.rest()
    // Korean mode forgets most capitals.
    const written = typist.text.trim().toLowerCase().split(' ')
    const expected = sentence.toLowerCase().split(' ')
    const missing = expected.filter((word, index) => written[index] !== word)
    for (const word of missing) lost.set(word, (lost.get(word) ?? 0) + 1)
    if (written.join(' ') === expected.join(' ')) right += 1
    words += expected.length
    rightWords += expected.length - missing.length
  }
  const share = (part: number, whole: number) => `${((100 * part) / whole).toFixed(1)} %`
  process.stdout.write(
    `${`${name} that comes back right`.padEnd(64)} ${share(right, meant.length)} of ${meant.length} whole sentences, ${share(rightWords, words)} of ${words} words\n`,
  )
  const most = [...lost].sort(([, a], [, b]) => b - a).slice(0, 12)
  if (most.length > 0) process.stdout.write(`  lost: ${most.map(([word, count]) => `${word} ${count}×`).join(', ')}\n`)
}
