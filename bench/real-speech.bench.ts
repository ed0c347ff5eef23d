import { execFileSync } from 'node:child_process'
import { globSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { modelFile } from '../speech-engine/models/model-files.ts'
import { rememberLanguage } from '../speech-engine/whisper/language-choice.ts'
import { WhisperModel } from '../speech-engine/whisper/whisper-model.ts'
import { report } from './support/figures.ts'
import { countWrongLetters } from './support/heard-words.ts'
import { RECORDINGS } from './support/recordings.ts'

/**
 * How right and how fast the model that comes with the program is with single sentences: with their language set, and
 * found out by itself while somebody speaks them one after the other, with the program in English, in Korean and in
 * that language.
 */
const folder = process.env.SPOKEN_SENTENCES ?? join(RECORDINGS, 'sentences')
const WAYS = ['set', 'en', 'ko', 'own'] as const
/** How much more may be wrong where the language isn't set. */
const LIMIT = 1.1

const read = (file: string, ...effects: string[]) =>
  execFileSync('sox', [file, '-r', '16000', '-c', '1', '-b', '16', '-t', 'raw', '-', ...effects], { maxBuffer: 1e9 })

const model = await WhisperModel.load('built-in', modelFile('', 'built-in'), false)
function hear(pcm: Buffer, language: string, program: string) {
  const caller = new AbortController().signal
  const languages = [...new Set([program, 'en'])]
  const common = { prompt: '', leavesOutSilence: true, isPartial: false, listensLonger: false, caller }
  return model.hear(pcm, { language, languages, ...common })
}

const durations: Record<string, number[]> = { 'language set': [], 'language found': [] }
const all = WAYS.map((way) => ({ way, wrong: 0, letters: 0 }))
for (const texts of globSync(join(folder, '*.tsv')).sort()) {
  const spoken = basename(texts, '.tsv')
  const sentences = readFileSync(texts, 'utf8')
    .trim()
    .split('\n')
    .map((line) => {
      const [from = '', to = '', text = ''] = line.split('\t')
      return { text, pcm: read(texts.replace('.tsv', '.ogg'), 'trim', from, `=${to}`) }
    })
  const shares: string[] = []
  for (const sum of all) {
    const isSet = sum.way === 'set'
    const figure = { wrong: 0, letters: 0, foreign: 0 }
    rememberLanguage(undefined)
    for (const { text, pcm } of sentences) {
      const startedAt = performance.now()
      const program = sum.way === 'en' || sum.way === 'ko' ? sum.way : spoken
      const heard = await hear(pcm, isSet ? spoken : 'auto', program)
      const seconds = pcm.length / 32_000
      if (seconds > 4 && seconds < 6) {
        durations[isSet ? 'language set' : 'language found']?.push(performance.now() - startedAt)
      }
      const { wrong, letters } = countWrongLetters(text, heard.text)
      figure.wrong += wrong
      figure.letters += letters
      if (heard.language !== spoken) figure.foreign++
    }
    sum.wrong += figure.wrong
    sum.letters += figure.letters
    const foreign = figure.foreign ? ` (${figure.foreign} taken for another language)` : ''
    shares.push(`${sum.way} ${percent(figure.wrong, figure.letters)}${foreign}`)
  }
  console.log(`Letters wrong, ${spoken}: ${shares.join(', ')}`)
}
console.log(`All: ${all.map(({ way, wrong, letters }) => `${way} ${percent(wrong, letters)}`).join(', ')}`)
const [known, ...found] = all.map(({ wrong }) => wrong)
const holds = found.every((wrong) => wrong <= LIMIT * (known ?? 0))
console.log(
  `${holds ? 'Holds' : "DOESN'T HOLD"}: at most ${percent(LIMIT - 1, 1)} more is wrong where the language isn't set`,
)
for (const [way, times] of Object.entries(durations)) report(`5 s of speech, ${way}`, times)

for (const noise of globSync(join(RECORDINGS, 'noises/*'))) {
  for (const repeats of [0, 5]) {
    const { text } = await hear(read(noise, 'repeat', String(repeats)), 'auto', 'ko')
    if (text) console.log(`Words made up for ${basename(noise)}, ${5 * (repeats + 1)} s: ${text}`)
  }
}
model.close()
process.exit()

function percent(part: number, whole: number): string {
  return `${((100 * part) / whole).toFixed(1)} %`
}
