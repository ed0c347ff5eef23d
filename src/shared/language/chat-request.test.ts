import { expect, test } from 'vitest'
import {
  CHAT_TRUNCATION_MARKER,
  type ChatTurn,
  fitChatRequest,
  LLM_PROXY_CHAT_LIMITS as LIMITS,
  toChatRequest,
  toRoleMessages,
} from './chat-request.ts'

const turn = (role: ChatTurn['role'], content: string): ChatTurn => ({ role, content })
const fitted = (turns: ChatTurn[]) => fitChatRequest({ turns }, LIMITS).turns

test('joins what the system says and drops what nobody says', () => {
  const messages = ['A', '   ', 'B'].map((content) => ({ role: 'system', content }))
  const request = toChatRequest([...messages, { role: 'tool', content: 'x' }, turn('user', ' u ')])
  expect(toRoleMessages(request)).toEqual([{ role: 'system', content: 'A\n\nB' }, turn('user', ' u ')])
})

test('cuts a text between its characters', () => {
  expect(fitted([turn('user', 'a'.repeat(8000))])[0]?.content).toHaveLength(8000)
  const cut = fitted([turn('user', `a${'😀'.repeat(4000)}`)])[0]?.content ?? ''
  expect(cut).toBe(`a${'😀'.repeat(3993)}${CHAT_TRUNCATION_MARKER}`)
  expect(cut.isWellFormed()).toBe(true)
})

test('keeps the newest turns, beginning with the user', () => {
  const short = Array.from({ length: 41 }, (_, index) => turn(index % 2 === 0 ? 'user' : 'assistant', String(index)))
  expect(fitted(short)[0]?.content).toBe('2')
  const long = Array.from({ length: 7 }, () => turn('user', 'x'.repeat(8000)))
  expect(fitted([turn('user', 'tiny'), ...long])).toHaveLength(6)
  expect(fitted([turn('assistant', 'only'), turn('user', ' ')])).toEqual([])
})
