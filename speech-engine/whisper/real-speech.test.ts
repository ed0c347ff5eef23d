import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { modelFile } from '../models/model-files.ts'
import { WhisperModel } from './whisper-model.ts'

/** Real sentences, and the model that comes with the program. */
const read = (name: string) =>
  execFileSync('sox', [join(import.meta.dirname, '../../e2e/recordings', name), '-t', 'raw', '-'])

let model: WhisperModel
beforeAll(async () => {
  model = await WhisperModel.load('built-in', modelFile('', 'built-in'), false)
}, 60_000)
afterAll(() => model.close())

const hear = (pcm: Buffer, language = 'auto', languages = ['ko', 'en']) =>
  model.hear(pcm, {
    language,
    languages,
    prompt: '',
    leavesOutSilence: true,
    isPartial: false,
    listensLonger: false,
    caller: new AbortController().signal,
  })

test('sentences are understood in the language that they are spoken in, short ones too', async () => {
  expect(await hear(read('meeting-point.wav'))).toMatchObject({
    language: 'en',
    text: expect.stringMatching(/meet in front of the museum,? next to the big fountain/),
  })
  expect((await hear(read('ko-report.flac'))).text).toMatch(/금요일까지 .*보고서/)
  for (const name of ['ko-thanks.flac', 'ko-right.flac']) {
    const { language, text } = await hear(read(name))
    expect([language, text]).toEqual(['ko', expect.stringMatching(/^[가-힣 ,.!?]+$/)])
  }
}, 120_000)
