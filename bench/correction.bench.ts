import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { TypoRulesClient } from '../src/main/correction/typo-rules-client.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import { ENGLISH_MISSPELLINGS } from '../src/shared/correction/misspellings.ts'
import { hangulToLatin, latinToHangul } from '../src/shared/hangul/two-set-keyboard.ts'
import { readPackage } from './support/debian-texts.ts'
import { tell } from './support/figures.ts'
import { Typist } from './support/typist.ts'

/** Texts on which no rule was ever tuned: the Debian handbook, and for Korean the manuals of some small programs. */
const HANDBOOK = ['en-US', 'de-DE', 'es-ES', 'fr-FR', 'pt-BR', 'it-IT', 'vi-VN', 'nl-NL']
const KOREAN_MANUALS = ['gedit-common', 'gnome-boxes', 'gnome-system-monitor', 'brasero-common', 'file-roller']
const MOST_WORDS = 10_000
/** Mails and chats, written for this: there are none to be had. */
const messages = (language: string) =>
  readFileSync(join(import.meta.dirname, `texts/messages.${language}.txt`), 'utf8')
    .trim()
    .split('\n')
const [english, korean] = [messages('en'), messages('ko')]
const KOREAN_MISSPELLINGS =
  '됬어요 안되요 되서 뵈요 괜찬아요 있읍니다 없읍니다 했읍니다 됐읍니다 금새 몇일 어떻해 왠만하면 웬지 희안하네 설겆이 역활 오랫만에 일일히 어의없네 궂이 문안하게 않하고 않되고 않돼 할께 갈께요 줄께 먹을께'

initInMemoryConfig({ language: 'ko' })
const rules = new TypoRulesClient()

await countMended('English', [...ENGLISH_MISSPELLINGS.keys()], english)
await countMended('Korean', KOREAN_MISSPELLINGS.split(' '), korean)
await countRight('English', english, (text) => latinToHangul(text).text)
await countRight('Korean', korean, hangulToLatin)
await countWrong([
  ...HANDBOOK.map((folder) => readPackage('debian-handbook', `usr/share/doc/debian-handbook/html/${folder}/*.html`)),
  KOREAN_MANUALS.flatMap((name) => readPackage(name, 'usr/share/help/ko/**/*.page')),
])
process.exit()

/** Types each misspelling at the end of each message, and rests. */
async function countMended(language: string, misspelled: readonly string[], lines: readonly string[]): Promise<void> {
  const typist = new Typist(rules)
  const begun = lines.filter((line) => line.split(' ').length > 4).map((line) => line.replace(/[.?!]$/, ''))
  let mended = 0
  for (const word of misspelled) {
    for (const words of begun) {
      typist.startAnew(`${words} ${word} `)
      if (await typist.rest()) mended += 1
    }
  }
  tell(`Typos mended, ${language}`, share(mended, misspelled.length * begun.length))
}

/** Types messages in the wrong mode, with a short rest after each word and a longer one at the end. */
async function countRight(language: string, meant: string[], inWrongMode: (text: string) => string): Promise<void> {
  const typist = new Typist(rules)
  let [right, all] = [0, 0]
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
    right += expected.filter((word, index) => written[index] === word).length
    all += expected.length
  }
  tell(`Words typed in the wrong keyboard mode put right, ${language}`, share(right, all))
}

/** Types right texts, with a rest after each word. */
async function countWrong(texts: string[][]): Promise<void> {
  const wrong: string[] = []
  let all = 0
  for (const lines of texts) {
    const typist = new Typist(rules)
    for (const line of sample(lines)) {
      for (const { 0: word, index } of line.matchAll(/\S+/g)) {
        all += 1
        typist.startAnew(`${line.slice(0, index + word.length)} `)
        const correction = await typist.rest()
        if (correction) wrong.push(`${correction.from} → ${correction.to}`)
      }
    }
  }
  tell(`Right words changed, in ${texts.length} languages`, `${wrong.length} of ${all.toLocaleString()}`)
  if (wrong.length > 0) process.stdout.write(`  ${[...new Set(wrong)].slice(0, 8).join(', ')}\n`)
}

/** Lines from all parts of a text. */
function sample(lines: string[]): string[] {
  const words = lines.reduce((sum, line) => sum + line.split(' ').length, 0)
  const step = Math.ceil(words / MOST_WORDS)
  return lines.filter((_, index) => index % step === 0)
}

function share(part: number, whole: number): string {
  return `${((100 * part) / whole).toFixed(1)} % of ${whole.toLocaleString()}`
}
