import { expect, test } from 'vitest'
import { type BridgeTransport, createDesktopApi } from './bridge.ts'

const sent: unknown[][] = []
const listeners = new Set<(...values: unknown[]) => void>()
const transport: BridgeTransport = {
  platform: 'linux',
  request: async (...request) => sent.push(request),
  send: (...message) => sent.push(message),
  subscribe(_, listener) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  pathForFile: () => '/dropped.wav',
}
// biome-ignore lint/suspicious/noExplicitAny: called by name below
const api = createDesktopApi(transport) as any

test.each([
  ['config.set', { key: 'theme' }, ['config:set', { key: 'theme' }]],
  ['llm.premium.getStatus', undefined, ['llm:premium:getStatus', undefined]],
  ['context.capture', true, ['context:capture', { captureSelectedText: true }]],
  ['rag.addDocument', undefined, ['rag:addDocument', {}]],
  ['rag.reindex', 'd1', ['rag:reindex', { documentId: 'd1' }]],
  ['zaredAction.setEnabled', false, ['zaredAction:setEnabled', { enabled: false }]],
  ['window.minimize', undefined, ['window:minimize', undefined]],
  ['caption.enableLoopback', undefined, ['system-audio:enable-loopback', undefined]],
])('%s', (member, argument, expected) => {
  sent.length = 0
  member.split('.').reduce((part, name) => part[name], api)(argument)
  expect(sent).toEqual([expected])
})

test('each subscription hears the payload alone and ends by itself', () => {
  const heard: unknown[][] = []
  const callback = (...values: unknown[]) => heard.push(values)
  const endFirst = api.zaredConversation.onTTSStarted(callback)
  api.zaredConversation.onTTSStarted(callback)
  endFirst()
  for (const listener of listeners) listener('payload', 'more')
  expect(heard).toEqual([['payload']])
})

test('popup traffic and the shell’s own channels stay out of the main window', () => {
  expect(api).not.toHaveProperty('result')
  expect(api).not.toHaveProperty('screenOcr')
  expect(api.window).not.toHaveProperty('onTipStateChanged')
})
