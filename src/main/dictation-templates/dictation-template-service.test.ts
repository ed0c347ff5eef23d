import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { messagesTo, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import type { DictationTemplate, TemplateField } from '../../shared/dictation/templates.ts'
import { emitAccountScopeChanged } from '../data/account-scope.ts'
import type { CollectionFactory } from '../data/account-scoped-list.ts'
import { createMainWindow } from '../windows/main-window.ts'
import { DictationTemplateService } from './dictation-template-service.ts'
import { isZaredSessionClaimed, registerZaredTextSink, routeCompletedZaredText } from './voice-text-routing.ts'

const documents = new Map<string, DictationTemplate[]>()
let isReadable = true
const factory: CollectionFactory = <Item>(_name: string, scopeId: string) => {
  if (!isReadable) throw new Error('locked')
  return {
    load: () => documents.get(scopeId) as Item[] | undefined,
    save: (items: readonly Item[]) => void documents.set(scopeId, structuredClone([...items]) as DictationTemplate[]),
    getMeta: () => 'considered',
    setMeta: () => undefined,
  }
}
const deliver = vi.fn(async () => undefined)
const field = (id: string): TemplateField => ({
  id,
  name: id,
  label: id,
  promptText: '',
  required: false,
  maxDurationSec: 9,
})
const draft = (outputFormat: string, ...ids: string[]) => ({
  name: 'Mine',
  description: '',
  fields: ids.map(field),
  outputFormat,
})

let templates: DictationTemplateService
let sessions = 0
/** A finished dictation; answers whether a field took it. */
const dictate = (text: string) => {
  sessions += 1
  return routeCompletedZaredText(`session-${sessions}`, text)
}

beforeEach(() => {
  resetDesktop()
  emitAccountScopeChanged('_local')
  documents.clear()
  isReadable = true
  deliver.mockClear()
  templates = new DictationTemplateService({ factory, output: { deliver } })
})
afterEach(() => templates.dispose())

test('a name or a subject in a form has no full stop', () => {
  templates.startSession('builtin-email')
  for (const text of ['Anna Smith.', 'Termin.', 'Bis morgen.']) dictate(text)
  expect(deliver).toHaveBeenCalledWith('받는 사람: Anna Smith\n제목: Termin\n\nBis morgen.')
})

test('dictations fill the fields in order, and the form is inserted in their place', () => {
  const page = messagesTo(createMainWindow())
  expect(dictate('before')).toBe(false)
  templates.startSession('builtin-email')
  expect(dictate('  ')).toBe(false)
  for (const text of [' Ann ', '{{body}} $&', 'Hello']) expect(dictate(text)).toBe(true)
  expect(deliver).toHaveBeenCalledExactlyOnceWith('받는 사람: Ann\n제목: {{body}} $&\n\nHello')
  expect(templates.getSessionState()).toBeNull()
  expect(dictate('after')).toBe(false)
  expect(page.map(({ channel }) => channel.replace('dictationTemplate:', ''))).toEqual([
    'sessionStateChanged',
    ...['fieldCompleted', 'sessionStateChanged', 'fieldCompleted', 'sessionStateChanged', 'fieldCompleted'],
    ...['sessionStateChanged', 'sessionCompleted'],
  ])
})

test('a dictation is offered once, and a consumer that fails does not keep it from the next', () => {
  const broken = registerZaredTextSink(() => {
    throw new Error('broken')
  })
  const take = vi.fn(() => true)
  const taking = registerZaredTextSink(take)
  expect([routeCompletedZaredText('once', 'text'), routeCompletedZaredText('once', 'text')]).toEqual([true, true])
  expect(take).toHaveBeenCalledOnce()
  for (let other = 0; other < 32; other += 1) routeCompletedZaredText(`other-${other}`, 'text')
  expect(isZaredSessionClaimed('once')).toBe(false)
  broken()
  taking()
})

test.each([
  ['its template is deleted', (id: string) => templates.delete(id)],
  ['another device deletes it', (id: string) => void templates.removeRemote(id)],
  ['the account changes', () => emitAccountScopeChanged('ann')],
])('a running form ends when %s', (_when, end) => {
  const { id } = templates.create(draft('{{a}}', 'a'))
  templates.startSession(id)
  end(id)
  expect(templates.getSessionState()).toBeNull()
  expect(dictate('text')).toBe(false)
})

test.each([
  ['an id twice', () => templates.create(draft('', 'a', 'a', '')), 'Template field id is not unique: a'],
  ['an empty id', () => templates.create(draft('', 'a', ' ')), 'Template field 2 has an empty id'],
  ['a preset that goes', () => templates.delete('builtin-email'), 'Cannot delete builtin template'],
  ['a form without fields', () => templates.startSession(templates.create(draft('')).id), 'Template has no fields'],
])('refuses %s', (_what, action, message) => {
  expect(action).toThrow(message)
})

test('a list that could not be read is not written over with the presets', () => {
  templates.create(draft('{{a}}', 'a'))
  const stored = documents.get('_local')
  isReadable = false
  emitAccountScopeChanged('ann')
  emitAccountScopeChanged('_local')
  expect(templates.getAll()).toHaveLength(3)
  templates.create(draft('{{b}}', 'b'))
  expect(documents.get('_local')).toBe(stored)
})

test('a format that names none of its fields loses nothing that was said', () => {
  const { id } = templates.create(draft('Re: {{old name}}', 'a', 'b'))
  templates.startSession(id)
  for (const text of ['one', 'two']) dictate(text)
  expect(deliver).toHaveBeenCalledWith('one\ntwo')
})
