import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { modelFile } from '../models/model-files.ts'
import { WhisperModel } from './whisper-model.ts'

/** Real sentences, and the model that comes with the program. */
const read = (name: string, ...effects: string[]) =>
  execFileSync('sox', [
    join(import.meta.dirname, '../../e2e/recordings', name),
    '-b',
    '16',
    '-t',
    'raw',
    '-',
    ...effects,
  ])

let model: WhisperModel
beforeAll(async () => {
  model = await WhisperModel.load('built-in', modelFile('', 'built-in'), false)
})
afterAll(() => model.close())

const hear = (pcm: Buffer, language = 'auto', languages = ['ko', 'en'], prompt = '') =>
  model.hear(pcm, {
    language,
    languages,
    prompt,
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
})

test('whoever changes the language between two sentences loses neither', async () => {
  const pause = Buffer.alloc(20_000)
  const { text } = await hear(Buffer.concat([read('meeting-point.wav'), pause, read('ko-report.flac')]))
  expect(text).toMatch(/museum.*fountain.*금요일까지/i)
})

test('Chinese is written in the characters that the person uses', async () => {
  const move = read('zh.ogg', 'trim', '10.56', '=14.23')
  expect((await hear(move)).text).toMatch(/我们在帮她/)
  expect((await hear(move, 'auto', ['zh-Hant', 'en'])).text).toMatch(/我們在幫她/)
})

test('learned words are never written down for a noise', async () => {
  const keys = read('keys.ogg', 'trim', '0', '1.2')
  const learned =
    '용어: 보고서 회의 김민수 팀장님 GitHub 고객 청구서 부산 예산 서버 계약서 견적서 디자인 금요일 배포 프로젝트 대시보드 일정 내일 박지훈.'
  expect((await hear(keys, 'ko', ['ko'], learned)).text).not.toMatch(/고객|청구서/)
})

test('no recording leaves anything behind for the next ones', async () => {
  const short = read('ko-thanks.flac')
  const certaintyOf = async () => (await hear(short, 'ko')).segments.map(({ avg_logprob }) => avg_logprob)
  const [before = Number.NaN] = await certaintyOf()
  // So long that Whisper listens to more at once than it does for short ones.
  const long = Buffer.concat(Array(8).fill(read('meeting-point.wav')))
  expect((await hear(long, 'en')).text).toMatch(/museum/)
  expect(await certaintyOf()).toEqual([expect.closeTo(before, 2)])
})

test('a short answer is heard that a recording begins with', async () => {
  const answer = read('fr.ogg', 'trim', '1.449', '0.45')
  expect((await hear(answer, 'fr', ['fr'])).text).toMatch(/^Non/i)
})
