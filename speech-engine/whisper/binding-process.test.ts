import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bindings, startBinding } from './binding-process.ts'
import { writeRandomModel } from './random-model.ts'

test('ready builds too hear a recording in the language of the person', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'binding-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeRandomModel(join(folder, 'model.bin'))
  const whisper = await startBinding(bindings().plain ?? '')(join(folder, 'model.bin'), { givesWay: false })
  onTestFinished(whisper.end)
  const job = { pcm: new Uint8Array(32_000), language: 'auto', prompt: '', threads: 1, listensLonger: false }
  for (const language of ['ko', 'fr']) {
    const heard = await whisper.transcribe({ ...job, languages: [language] }, new AbortController().signal)
    expect(heard.language).toBe(language)
  }
})
