import { readFileSync } from 'node:fs'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { callsOf, surroundings } from '../../../../desktop-stand-in/steering.ts'
import { getDatabase } from '../../data/database.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import { dataFolderPerTest } from '../../data/test-folder.ts'
import { initInMemoryConfig } from '../../settings/config-service.ts'
import { exportDocument, exportMarkdown, exportPdf, exportTranscript } from './meeting-exports.ts'

const data = dataFolderPerTest()

const id = 'meeting'
const TRANSCRIPT = '[00:01] 네\n[00:02] [민수] 시작할까요?\n[00:05] [민수] 자료는 받으셨죠?\n[00:09] [지영] 네'
const startedAt = new Date(2025, 2, 7, 9, 5).getTime()

beforeEach(() => {
  const database = getDatabase()
  database
    .insert(meetingSessions)
    .values({
      ...{ id, startedAt, endedAt: startedAt + 2_400_000, durationMs: 2_400_000, createdAt: 1, updatedAt: 1 },
      ...{ title: '주간: 회의', rawTranscript: TRANSCRIPT, editedTranscript: '', sttModel: 'large-v3-turbo' },
    })
    .run()
  database
    .insert(meetingMemos)
    .values({ id: 'memo', sessionId: id, content: 'a|b\nc', timestampMs: 65_000, createdAt: 1 })
    .run()
  database
    .insert(meetingDocuments)
    .values({
      ...{ id: 'document', sessionId: id, templateType: 'report', title: 'Q3: plan/review?' },
      ...{ content: '# 내용', createdAt: startedAt, updatedAt: 1 },
    })
    .run()
})

test('a meeting as Markdown holds its minutes, memos and transcript', async () => {
  const path = data.path('meeting.md')
  surroundings.saveDialogAnswer = { canceled: false, filePath: path }
  expect(await exportMarkdown(id)).toBe(path)
  expect(readFileSync(path, 'utf8')).toBe(`# 회의록 — 주간: 회의

- **일시**: 2025-03-07 09:05 ~ 9:45
- **소요 시간**: 40분
- **STT 모델**: large-v3-turbo
- **LLM 모델**: -

---

회의록이 생성되지 않았습니다.

---

## 참석자 메모

| 시간 | 메모 |
|------|------|
| 01:05 | a\\|b c |

---

## 원문 전사

${TRANSCRIPT}
`)
})

test('in German a short meeting has its date and length as Germans write them', async () => {
  initInMemoryConfig({ language: 'de' })
  onTestFinished(() => initInMemoryConfig())
  getDatabase()
    .update(meetingSessions)
    .set({ endedAt: startedAt + 40_000, durationMs: 40_000 })
    .run()
  const path = data.path('meeting.md')
  surroundings.saveDialogAnswer = { canceled: false, filePath: path }
  await exportMarkdown(id)
  expect(readFileSync(path, 'utf8')).toMatch(/\*\*Datum\*\*: 7\. März 2025.*09:05.*\n- \*\*Dauer\*\*: 1 Min\./)
})

test('minutes that another device has kept in parts are exported as the page shows them', async () => {
  const minutesJson = JSON.stringify({ summary: '3월 출시', decisions: ['가격 유지'] })
  getDatabase().update(meetingSessions).set({ minutesJson }).run()
  const path = data.path('meeting.md')
  surroundings.saveDialogAnswer = { canceled: false, filePath: path }
  await exportMarkdown(id)
  expect(readFileSync(path, 'utf8')).toMatch(/---\n\n3월 출시\n\n## .+\n- 가격 유지\n\n---/)
})

test('each export proposes a name, and writes nothing when none is chosen', async () => {
  // One dialog at a time.
  expect(await Promise.all([exportPdf(id), exportPdf(id)])).toEqual(['', ''])
  expect(await exportMarkdown(id)).toBe('')
  expect(await exportTranscript(id)).toBe('')
  expect(await exportDocument('document', 'docx')).toBe('')
  expect(callsOf('dialog.showSaveDialog').map(([options]) => (options as { defaultPath: string }).defaultPath)).toEqual(
    [
      '회의록_2025-03-07_0905.pdf',
      '회의록_2025-03-07_0905.md',
      '전사_주간- 회의_2025-03-07_0905.txt',
      'Q3- plan-review-_2025-03-07_0905.docx',
    ],
  )
})

test('an emptied transcript is exported empty, a document as it is stored', async () => {
  await exportTranscript(id, data.path('a.txt'))
  await exportDocument('document', 'txt', data.path('b.txt'))
  expect(['a.txt', 'b.txt'].map((name) => readFileSync(data.path(name), 'utf8'))).toEqual(['', '# 내용'])
})
