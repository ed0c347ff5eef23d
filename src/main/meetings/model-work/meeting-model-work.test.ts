import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import { getDatabase } from '../../data/database.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import { dataFolderPerTest } from '../../data/test-folder.ts'
import { createRoutedLlmGateway } from '../../language/llm-gateway.ts'
import type { TextProcessor } from '../../language/types.ts'
import { configSet } from '../../settings/config-service.ts'
import { meetingAudioFilePathSync } from '../meeting-audio.ts'
import { getSession, updateTranscript } from '../meeting-records.ts'
import { deleteSession } from '../meeting-removal.ts'
import { generateDocument } from './meeting-documents.ts'
import { diarizeSession, markSpeakersByVoice } from './speaker-diarization.ts'
import { findSpeakerTurns } from './speaker-turns.ts'
import { condenseTranscriptToBudget } from './transcript-condenser.ts'
import { bigrams, selectTranscriptExcerpts } from './transcript-excerpts.ts'
import { polishTranscript } from './transcript-polish.ts'

vi.mock('./speaker-turns.ts')
dataFolderPerTest()

const id = 'meeting'
const generate = vi.fn<TextProcessor['generate']>()
const model = createRoutedLlmGateway({
  getBackend: () => 'local',
  loadPremium: () => Promise.reject(new Error('not asked for')),
  getLocal: () => ({ generate }) as unknown as TextProcessor,
})
const asked = (call: number) => generate.mock.calls[call]?.[0] ?? ''

beforeEach(() => {
  generate.mockReset().mockImplementation(async (text) => ({ text }))
})

function store(rawTranscript: string | null): void {
  getDatabase()
    .insert(meetingSessions)
    .values({ id, status: 'completed', rawTranscript, startedAt: 1, createdAt: 1, updatedAt: 1 })
    .run()
}

const lines = (count: number, text = '말'.repeat(90)) =>
  Array.from({ length: count }, (_, index) => `[00:${String(index % 60).padStart(2, '0')}] ${text}`).join('\n')

test('a polished transcript keeps markers and qualifiers as they were said', async () => {
  store('[00:01] 음 사실 거의 근간이라고 봅니다')
  generate.mockResolvedValueOnce({ text: '[00:01] [화자 1] 사실 근간이라고 봅니다' })
  expect(await polishTranscript(id, model)).toBe('[00:01] 사실 거의 근간이라고 봅니다')
  expect(getSession(id)).toMatchObject({
    rawTranscript: '[00:01] 음 사실 거의 근간이라고 봅니다',
    editedTranscript: '[00:01] 사실 거의 근간이라고 봅니다',
  })
})

test.each([
  ['polish', () => polishTranscript(id, model), ErrorCode.MeetingPolishFailed],
  ['diarization', () => diarizeSession(id, 0, model), ErrorCode.DiarizationFailed],
])('what the user types during a %s stays', async (_, work, code) => {
  store('[00:01] a b c')
  generate.mockImplementationOnce(async (text) => {
    updateTranscript(id, 'typed meanwhile')
    return { text }
  })
  await expect(work()).rejects.toMatchObject({ code })
  expect(getSession(id).editedTranscript).toBe('typed meanwhile')
})

test('a voice is told apart also in what was corrected while the engine listened', async () => {
  store('[00:01] one')
  mkdirSync(dirname(meetingAudioFilePathSync(id)), { recursive: true })
  writeFileSync(meetingAudioFilePathSync(id), '')
  vi.mocked(findSpeakerTurns).mockImplementationOnce(async () => {
    updateTranscript(id, '[00:01] ONE')
    return { segments: [{ start: 0, end: 2, speaker: 'SPEAKER_00' }], num_speakers: 1 }
  })
  await markSpeakersByVoice(id)
  expect(getSession(id).editedTranscript).toBe('[00:01] [화자 1] ONE')
})

test('who can be helped with neither voices nor a model learns how to get the voices', async () => {
  store('[00:01] one')
  mkdirSync(dirname(meetingAudioFilePathSync(id)), { recursive: true })
  writeFileSync(meetingAudioFilePathSync(id), '')
  generate.mockRejectedValue(new VyraError(ErrorCode.LLMServerUnreachable, 'off'))
  const offline = new VyraError(ErrorCode.DiarizationFailed, 'offline').because('error.download')
  vi.mocked(findSpeakerTurns).mockRejectedValueOnce(offline)
  await expect(diarizeSession(id, 0, model)).rejects.toMatchObject({ reason: { key: 'error.download' } })
  vi.mocked(findSpeakerTurns).mockResolvedValueOnce({ segments: [], num_speakers: 0 })
  await expect(diarizeSession(id, 0, model)).rejects.toMatchObject({ code: ErrorCode.LLMServerUnreachable })
})

test('one cut-off piece leaves the transcript as it was', async () => {
  store(lines(40))
  generate.mockImplementation(async (text) => ({ text: generate.mock.calls.length === 2 ? text.slice(0, 700) : text }))
  await expect(polishTranscript(id, model)).rejects.toThrow(/\(조각 2\/\d\)/)
  expect(getSession(id).editedTranscript).toBeNull()
})

test('speakers keep their number from piece to piece', async () => {
  store(lines(20))
  // It repeats what it was only to look at, as some models do.
  generate.mockImplementation(async (text) => ({ text: text.replace(/^(\[\d\d:\d\d\]) (?!\[)/gm, '$1 [화자 2] ') }))
  await diarizeSession(id, 3, model)
  expect(generate.mock.calls[0]?.[1]?.systemPrompt).toContain('총 3명')
  expect(asked(1)).toMatch(/^(\[\d\d:\d\d\] \[화자 2\] .*\n){4}\[\d\d:\d\d\] 말/)
  expect(getSession(id).editedTranscript).toBe(lines(20).replaceAll('] ', '] [화자 2] '))
})

test('a document is made of the transcript and the memos, within the limits of a request', async () => {
  store(lines(200))
  getDatabase()
    .insert(meetingMemos)
    .values({ id: 'memo', sessionId: id, content: '예산 확인', timestampMs: 65_000, createdAt: 1 })
    .run()
  generate.mockImplementation(async (text) => ({ text: text.slice(0, 500), model: 'small' }))
  const document = await generateDocument({ sessionId: id, templateId: 'builtin-minutes' }, model)
  expect(document).toMatchObject({ title: '회의록 — 무제 회의', templateType: 'minutes', llmModel: 'small' })
  expect(Math.max(...generate.mock.calls.map(([text]) => text.length))).toBeLessThanOrEqual(8000)
  expect(asked(generate.mock.calls.length - 1)).toMatch(/\n\n## 참석자 메모 \(📝 표시\)\n.*\n\[01:05\] 📝 예산 확인$/)
  const request = { sessionId: id, templateId: 'builtin-minutes', customTitle: '비교' }
  const named = await generateDocument(request, model)
  expect(named.title).toBe('비교')
  expect(getSession(id).documents).toContainEqual(document)
})

test('a document is written in the language of the program', async () => {
  store('[00:01] Good morning')
  const rules = async (language: string) => {
    configSet('language', language)
    generate.mockResolvedValueOnce({ text: '## 1' })
    await generateDocument({ sessionId: id, templateId: 'builtin-report' }, model)
    return generate.mock.lastCall?.[1]?.systemPrompt
  }
  expect(await rules('en')).toMatch(/^(?!.*한국어로).*in English/s)
  expect(await rules('ko')).toMatch(/^(?!.*English).*한국어로/s)
})

test('a document of a meeting that was deleted meanwhile is not stored', async () => {
  store('x')
  generate.mockImplementationOnce(async (text) => {
    deleteSession(id)
    return { text }
  })
  const request = { sessionId: id, templateId: 'builtin-report' }
  await expect(generateDocument(request, model)).rejects.toMatchObject({ code: ErrorCode.MeetingSessionNotFound })
  expect(getDatabase().select().from(meetingDocuments).all()).toEqual([])
})

test('a long transcript is shortened until it fits, in three rounds at most', async () => {
  const tooLong = (message: RegExp) =>
    expect.objectContaining({ code: ErrorCode.LLMPromptTooLong, message: expect.stringMatching(message) })
  await expect(condenseTranscriptToBudget(model, 'a', 0)).rejects.toEqual(tooLong(/^No room/))
  expect(await condenseTranscriptToBudget(model, ' short ', 5)).toEqual({ text: 'short', condensed: false, rounds: 0 })
  generate.mockImplementation(async (text) => ({ text: text.slice(0, text.length / 3) }))
  const { text, rounds } = await condenseTranscriptToBudget(model, lines(100), 4000)
  expect([text, rounds]).toEqual([expect.stringMatching(/^### 1\/3\n\[00:00\] .*\n\n### 2\/3\n.*### 3\/3\n/s), 1])
  generate.mockImplementation(async (text) => ({ text }))
  await expect(condenseTranscriptToBudget(model, lines(100), 4000)).rejects.toEqual(tooLong(/after 3 .*\/4000 chars/))
})

test('words that differ in their ending share their other pairs of letters', () => {
  expect([...bigrams('예산은 a Übung!')]).toEqual(['예산', '산은', 'a', 'üb', 'bu', 'un', 'ng'])
})

test('excerpts are the pieces about the question, in their order and within the budget', () => {
  const pieces = [
    '인사 '.repeat(30),
    '예산이 부족합니다 '.repeat(10),
    '날씨 '.repeat(30),
    '예산을 늘립시다 '.repeat(10),
  ]
  const found = selectTranscriptExcerpts(pieces.join('\n'), '예산은 얼마?', 220, 110)
  expect(found).toMatchObject({ complete: false, includedChunks: 2, totalChunks: 4 })
  expect(found.text.length).toBeLessThanOrEqual(220)
  expect(found.text).toMatch(/^예산이.*\n…\n예산을/s)

  const talk = 'And when does the rest of the new tiles arrive in there, is it then or later?'
  const long = [...Array(20).fill(talk), 'Ravi gets our old printer on Friday.', talk].join('\n')
  expect(selectTranscriptExcerpts(long, 'When do the printers arrive there?', 90, 90).text).toContain('Ravi')
})
