import { execFileSync } from 'node:child_process'
import { existsSync, globSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { modelFile } from '../speech-engine/models/model-files.ts'
import { WhisperModel } from '../speech-engine/whisper/whisper-model.ts'
import { report } from './support/figures.ts'
import { findRecordings } from './support/recordings.ts'

/** How right and how fast the model that comes with the program is, with spoken sentences beside the project. */
const folder = process.env.SPOKEN_SENTENCES ?? findRecordings('')
if (!folder || !existsSync(join(folder, 'sentences'))) {
  console.log('Not measured: SPOKEN_SENTENCES names no folder with sentences/LANGUAGE/texts.tsv')
  process.exit()
}

const read = (file: string, ...effects: string[]) =>
  execFileSync('sox', [file, '-r', '16000', '-c', '1', '-b', '16', '-t', 'raw', '-', ...effects], { maxBuffer: 1e9 })
const lettersOf = (text: string) => [
  ...text
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, ''),
]

function editsBetween(from: string[], to: string[]): number {
  let above = [0, ...to.keys()].map((_, column) => column)
  for (const [row, letter] of from.entries()) {
    const next = [row + 1]
    for (const [column, other] of to.entries()) {
      const replaced = (above[column] ?? 0) + (letter === other ? 0 : 1)
      next.push(Math.min(replaced, (above[column + 1] ?? 0) + 1, (next[column] ?? 0) + 1))
    }
    above = next
  }
  return above.at(-1) ?? 0
}

const model = await WhisperModel.load('built-in', modelFile('', 'built-in'), false)
const hear = (pcm: Buffer, language: string, languages: string[]) => {
  const caller = new AbortController().signal
  const common = { prompt: '', leavesOutSilence: true, isPartial: false, listensLonger: false, caller }
  return model.hear(pcm, { language, languages, ...common })
}

const durations: Record<string, number[]> = { 'language set': [], auto: [] }
for (const spoken of readdirSync(join(folder, 'sentences'))) {
  const wrong: Record<string, number> = { 'language set': 0, auto: 0 }
  let letters = 0
  let foreign = 0
  for (const line of readFileSync(join(folder, 'sentences', spoken, 'texts.tsv'), 'utf8')
    .trim()
    .split('\n')) {
    const [file = '', text = ''] = line.split('\t')
    const pcm = read(join(folder, 'sentences', spoken, file))
    letters += lettersOf(text).length
    for (const way of Object.keys(wrong)) {
      const startedAt = performance.now()
      const heard = await hear(pcm, way === 'auto' ? 'auto' : spoken, [spoken, 'en'])
      const seconds = pcm.length / 32_000
      if (seconds > 4.3 && seconds < 5.6) durations[way]?.push(performance.now() - startedAt)
      wrong[way] = (wrong[way] ?? 0) + editsBetween(lettersOf(text), lettersOf(heard.text))
      if (heard.language !== spoken) foreign++
    }
  }
  const shares = Object.entries(wrong).map(([way, count]) => `${((100 * count) / letters).toFixed(1)} % (${way})`)
  console.log(`Letters wrong, ${spoken}: ${shares.join(', ')}; taken for another language: ${foreign}`)
}
for (const [way, times] of Object.entries(durations)) report(`5 s of speech, ${way}`, times)

for (const noise of globSync(join(folder, 'noises/*'))) {
  for (const repeats of ['0', '2']) {
    const { text } = await hear(read(noise, 'repeat', repeats), 'auto', ['ko', 'en'])
    if (text) console.log(`Words made up for ${basename(noise)}, ${repeats === '0' ? 5 : 15} s: ${text}`)
  }
}
model.close()
process.exit()
