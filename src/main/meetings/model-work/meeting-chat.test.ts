import { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { messagesTo } from '../../../../desktop-stand-in/steering.ts'
import { type ModelServer, startModelServer } from '../../../../outside/model-server/server.ts'
import { getDatabase } from '../../data/database.ts'
import { meetingMemos, meetingSessions } from '../../data/tables.ts'
import { dataFolderPerTest } from '../../data/test-folder.ts'
import { setMainWindow } from '../../ipc/main-window-reference.ts'
import { getLocalLLMService } from '../../language/local-llm-service.ts'
import { CONTEXT_TOKENS } from '../../language/server-room.ts'
import { configSet, initInMemoryConfig } from '../../settings/config-service.ts'
import { chatWithMeeting, clearMeetingChatHistory, getMeetingChatHistory } from './meeting-chat.ts'

dataFolderPerTest()

interface ChatRequest {
  messages: { content: string }[]
  options: { num_ctx: number }
}

const id = 'meeting'
let server: ModelServer
let window: BrowserWindow

beforeEach(async () => {
  server = await startModelServer()
  initInMemoryConfig({ ollamaServerUrl: server.url })
  await getLocalLLMService().checkConnection()
  window = new BrowserWindow()
  setMainWindow(window)
  getDatabase()
    .insert(meetingSessions)
    .values({ id, rawTranscript: '[00:01] 예산\n'.repeat(2000), startedAt: 1, createdAt: 1, updatedAt: 1 })
    .run()
})
afterEach(async () => {
  clearMeetingChatHistory()
  setMainWindow(null)
  await server.close()
})

const sent = (name: string) => messagesTo(window).filter(({ channel }) => channel === `meetingChat:${name}`)
const asked = () => server.requests.findLast(({ path }) => path === '/api/chat')?.body as ChatRequest

test('an answer comes in pieces, and the next question knows it', async () => {
  await chatWithMeeting(id, '예산은 얼마?')
  expect(
    sent('delta')
      .map(({ values }) => (values[0] as { token: string }).token)
      .join(''),
  ).toBe('예산은 얼마?')
  expect(sent('message')).toHaveLength(1)
  for (let question = 0; question < 11; question++) await chatWithMeeting(id, `${question}`)
  expect(getMeetingChatHistory(id).map(({ content }) => content)).toEqual(
    Array.from({ length: 20 }, (_, turn) => String(1 + Math.floor(turn / 2))),
  )
  const { messages, options } = asked()
  expect(messages[0]?.content).toContain('발췌만 아래에 있습니다')
  expect(messages[0]?.content.length).toBeLessThanOrEqual(8000)
  expect(options.num_ctx).toBe(CONTEXT_TOKENS)
})

test('a question is answered from the notes too, in the language that is read', async () => {
  const rawTranscript = '[00:01] [화자 2] Hello\n[00:09] [화자 1] Bye'
  getDatabase().update(meetingSessions).set({ rawTranscript }).run()
  const memo = { id: 'memo', sessionId: id, content: 'Call Ann', timestampMs: 5000, createdAt: 1 }
  getDatabase().insert(meetingMemos).values(memo).run()
  configSet('language', 'en')
  await chatWithMeeting(id, 'Whom do I call?')
  expect(asked().messages[0]?.content).toContain(
    '[00:01] [Speaker 2] Hello\n[00:05] [Note] Call Ann\n[00:09] [Speaker 1] Bye',
  )
})

test('a newer question ends the one before it; a failed one leaves no trace but its message', async () => {
  server.plan('/api/chat', { reply: 'slow slow slow', tokenDelayMs: 600_000 })
  const first = chatWithMeeting(id, 'first')
  await vi.waitUntil(() => sent('delta').length > 0)
  await Promise.all([first, chatWithMeeting(id, 'second')])
  expect(getMeetingChatHistory(id).map(({ content }) => content)).toEqual(['second', 'second'])
  server.plan('/api/chat', { omitLastFrame: true })
  await chatWithMeeting(id, 'third')
  expect([sent('message').length, sent('error').length, getMeetingChatHistory(id).length]).toEqual([1, 1, 2])
})
