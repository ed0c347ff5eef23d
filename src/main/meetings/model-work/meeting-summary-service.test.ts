import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app, dialog } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import type { CaptionSessionSummary } from '../../../shared/captions/captions.ts'
import { ErrorCode } from '../../../shared/errors.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { dataFolderPerTest } from '../../data/test-folder.ts'
import { getLlmGateway } from '../../language/llm-gateway.ts'
import { getHistoryService } from '../../records/history-service.ts'
import { getMeetingSummaryService } from './meeting-summary-service.ts'

dataFolderPerTest()

const ANSWER = `
## 요약
가격을 정했다. [00:10]

## 핵심 결정사항
- 만 원으로 한다 [00:12]

## 할 일 목록
- [ ] 공지 쓰기 [00:20]
- [x] 표 고치기
`
const service = getMeetingSummaryService()
const generate = vi.spyOn(getLlmGateway(), 'generate')
const summaryCalls = () => generate.mock.calls.filter(([, options]) => options?.systemPrompt?.includes('할 일 목록'))
const add = (originalText: string) => getHistoryService().create({ originalText, duration: 60, mode: 'caption' })

beforeEach(() => {
  generate.mockReset().mockResolvedValue({ text: ANSWER })
})

test('a record’s summary is kept with it, and read back as it was', async () => {
  const pushed = vi.spyOn(syncQueue, 'pushOne')
  const { id } = add('무엇을 말했는가')
  const result = await service.summarize(id)
  expect(result).toMatchObject({
    summary: '가격을 정했다. [00:10]',
    decisions: ['만 원으로 한다 [00:12]'],
    actionItems: ['공지 쓰기 [00:20]', '표 고치기'],
    rawMarkdown: ANSWER.trim(),
  })
  expect(service.getSummary(id)).toEqual({ ...result, generatedAt: expect.any(Number) })
  expect(pushed).toHaveBeenLastCalledWith('history', id, ['summaryText'])
})

test('a text that is longer than the model reads is condensed first', async () => {
  const { id } = add('긴 이야기를 합니다. '.repeat(1500))
  await service.summarize(id)
  expect(generate.mock.calls.length).toBeGreaterThan(2)
  expect(summaryCalls()).toHaveLength(1)
})

test('captions are summed up by themselves once there is enough of them, and no failure gets out', async () => {
  const saved = (historyId: string | null) =>
    service.onCaptionSessionSaved({ historyId, sessionId: 's' } as CaptionSessionSummary)
  await saved(null)
  await saved('gone')
  await saved(add(` ${'a'.repeat(49)} `).id)
  expect(summaryCalls()).toEqual([])
  const { id } = add('a'.repeat(50))
  generate.mockRejectedValueOnce(new Error('no model'))
  await saved(id)
  expect(service.getSummary(id)).toBeNull()
  generate.mockResolvedValue({ text: '요약할 내용이 충분하지 않습니다' })
  await saved(id)
  expect(service.getSummary(id)).toMatchObject({ summary: '', decisions: [], actionItems: [] })
})

test('exports the summary and what it rests on, under the record’s title', async () => {
  const { id, createdAt } = add('전부')
  await expect(service.exportMarkdown(id)).rejects.toThrow('No summary to export')
  await service.summarize(id)
  getHistoryService().update({ id, title: '예산: 1/4분기' })
  const path = join(app.getPath('userData'), 'out.md')
  const ask = vi.spyOn(dialog, 'showSaveDialog').mockResolvedValue({ canceled: false, filePath: path })
  const [first, second] = await Promise.allSettled([service.exportMarkdown(id), service.exportMarkdown(id)])
  expect(first).toEqual({ status: 'fulfilled', value: path })
  expect(second).toMatchObject({ reason: { code: ErrorCode.MeetingSummaryExportFailed } })
  const date = new Date(createdAt).toISOString().slice(0, 10)
  expect(ask.mock.lastCall?.at(-1)).toMatchObject({
    defaultPath: expect.stringMatching(`/vyra-summary-예산- 1-4분기-${date}.md$`),
  })
  expect(readFileSync(path, 'utf8')).toBe(
    `# Meeting Summary — ${date}\n\n${ANSWER.trim()}\n\n---\n\n## Full Transcript\n\n전부\n`,
  )
})
