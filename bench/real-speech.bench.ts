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
 * found out by itself with the program in that language, in English and in Korean.
 */
const folder = process.env.SPOKEN_SENTENCES ?? join(RECORDINGS, 'sentences')
const WAYS = ['set', 'own', 'en', 'ko'] as const

const read = (file: string, ...effects: string[]) =>
  execFileSync('sox', [file, '-r', '16000', '-c', '1', '-b', '16', '-t', 'raw', '-', ...effects], { maxBuffer: 1e9 })

const model = await WhisperModel.load('built-in', modelFile('', 'built-in'), false)
function hear(pcm: Buffer, language: string, program: string) {
  // Each is the first that somebody says.
  rememberLanguage(undefined)
  const caller = new AbortController().signal
  const languages = [...new Set([program, 'en'])]
  const common = { prompt: '', leavesOutSilence: true, isPartial: false, listensLonger: false, caller }
  return model.hear(pcm, { language, languages, ...common })
}

const durations: Record<string, number[]> = { 'language set': [], 'language found': [] }
const all = Object.fromEntries(WAYS.map((way) => [way, { wrong: 0, letters: 0 }]))
for (const texts of globSync(join(folder, '*.tsv')).sort()) {
  const spoken = basename(texts, '.tsv')
  const figures = WAYS.map((way) => ({ way, wrong: 0, letters: 0, foreign: 0 }))
  for (const line of readFileSync(texts, 'utf8').trim().split('\n')) {
    const [from = '', to = '', text = ''] = line.split('\t')
    const pcm = read(texts.replace('.tsv', '.ogg'), 'trim', from, `=${to}`)
    for (const figure of figures) {
      const isSet = figure.way === 'set'
      const startedAt = performance.now()
      const program = isSet || figure.way === 'own' ? spoken : figure.way
      const heard = await hear(pcm, isSet ? spoken : 'auto', program)
      const seconds = pcm.length / 32_000
      if (seconds > 4 && seconds < 6 && program === spoken) {
        durations[isSet ? 'language set' : 'language found']?.push(performance.now() - startedAt)
      }
      const { wrong, letters } = countWrongLetters(text, heard.text)
      figure.wrong += wrong
      figure.letters += letters
      if (heard.language !== spoken) figure.foreign++
    }
  }
  const shares = figures.map(({ way, wrong, letters, foreign }) => {
    const sum = all[way]
    if (sum) Object.assign(sum, { wrong: sum.wrong + wrong, letters: sum.letters + letters })
    return `${way} ${percent(wrong, letters)}${foreign ? ` (${foreign} taken for another language)` : ''}`
  })
  console.log(`Letters wrong, ${spoken}: ${shares.join(', ')}`)
}
console.log(`All: ${WAYS.map((way) => `${way} ${percent(all[way]?.wrong, all[way]?.letters)}`).join(', ')}`)
for (const [way, times] of Object.entries(durations)) report(`5 s of speech, ${way}`, times)

for (const noise of globSync(join(RECORDINGS, 'noises/*'))) {
  for (const repeats of [0, 2, 5]) {
    const { text } = await hear(read(noise, 'repeat', String(repeats)), 'auto', 'ko')
    if (text) console.log(`Words made up for ${basename(noise)}, ${5 * (repeats + 1)} s: ${text}`)
  }
}
model.close()
process.exit()

function percent(part = 0, whole = 0): string {
  return `${((100 * part) / whole).toFixed(1)} %`
}
