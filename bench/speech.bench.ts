import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startDictation } from '../e2e/support/dictation.ts'
import { ask } from '../e2e/support/program.ts'
import type { FileTranscriptionResult } from '../src/shared/meetings/meetings.ts'
import { tell } from './support/figures.ts'
import { countWrongWords } from './support/wrong-words.ts'

/** Two recorded meetings as sound files, heard with the model that the program brings, which finds out their language. */
const recordings = join(import.meta.dirname, 'recordings')
const folder = mkdtempSync(join(tmpdir(), 'vyra-speech-'))
try {
  for (const [name, language] of [
    ['English', 'en'],
    ['Korean', 'ko'],
  ] as const) {
    const filePath = join(folder, `${language}.wav`)
    const parts = ['mic', 'pc'].flatMap((part) => ['-v', '1', join(recordings, `${language}-${part}.ogg`)])
    execFileSync('sox', ['-m', ...parts, '-b', '16', filePath])
    const { program, stop } = await startDictation(filePath, {
      models: mkdtempSync(join(folder, 'models-')),
      settings: { language, sttLanguage: 'auto' },
    })
    try {
      const { fullText } = await ask<FileTranscriptionResult>(program, 'fileTranscription.start', { filePath })
      const said: { text: string }[] = JSON.parse(readFileSync(join(recordings, `${language}.json`), 'utf8'))
      const { wrong, all } = countWrongWords(said.map(({ text }) => text).join(' '), fullText)
      tell(`Speech, ${name} file`, `${((100 * wrong) / all).toFixed(1)} % of ${all} words wrong`)
    } finally {
      await stop()
    }
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}
process.exit()
