import { expect, test, vi } from 'vitest'
import { joinedTo } from '../../shared/dictation/joined-text.ts'
import { typedContext } from '../../shared/typing/test-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { isPasswordFocused, noteWritten, readTextAhead, textAroundCaret } from './text-around-caret.ts'

const service = vi.hoisted(() => ({ isRunning: true, inputRevision: 1, readField: vi.fn<() => Promise<unknown>>() }))
vi.mock('../typing/input-telemetry-service.ts', () => ({ getInputTelemetryService: () => service }))
const focus = vi.hoisted(() => ({ isPassword: false }))
vi.mock('../screen-context/uia-context-service.ts', () => ({
  getUiaContextService: () => ({ getSnapshot: async () => focus }),
}))

const before = async () => (await textAroundCaret()).before

test('a slow field is known from the time of the recognition, unless its user went on', async () => {
  const text = { caretOffset: 6, prefix: 'Hello.', fullText: 'Hello. Bye.' }
  const field: Partial<TypedContext> = { isEditable: true, inputRevision: 1, ...text }
  service.readField.mockResolvedValueOnce(field)
  await readTextAhead()
  service.readField.mockReturnValue(new Promise(() => {}))
  expect(await textAroundCaret()).toMatchObject({ before: 'Hello.', after: ' Bye.' })
  service.inputRevision += 1
  expect(await before()).toBe('')
})

test('a field that nobody can read holds what was dictated last, until its user goes on', async () => {
  const field: Partial<TypedContext> = { available: true, isEditable: false, caretOffset: null }
  service.readField.mockResolvedValue(field)
  noteWritten('See you at four.')
  expect(await before()).toBe('See you at four.')
  // As code editors show theirs.
  service.readField.mockResolvedValue({ isEditable: true, caretOffset: 0, prefix: '', fullText: '' })
  expect(await before()).toBe('See you at four.')
  service.readField.mockResolvedValue({ ...field, isPassword: true })
  expect(await before()).toBe('')
  service.readField.mockResolvedValue(field)
  service.isRunning = false
  expect(await before()).toBe('')
  service.isRunning = true
  service.inputRevision += 1
  expect(await before()).toBe('')
})

test.each([
  ['See you [morning ]at noon', 'Tomorrow.', 'See you Tomorrow at noon'],
  ['See you[ morning] at noon', 'Tomorrow.', 'See you Tomorrow at noon'],
  ['Ich habe [morgen ]Zeit.', 'Heute.', 'Ich habe Heute Zeit.'],
  ['[민주]를 만났다', '민수.', '민수를 만났다'],
  ['[See you at nine. ]Bring it.', 'See you at ten.', 'See you at ten. Bring it.'],
  ['[see you at nine.] bring it', 'See you at ten.', 'See you at ten. bring it'],
  ['Hello,\n[see you]\nAnna', 'See you at ten.', 'Hello,\nSee you at ten.\nAnna'],
])('in "%s" what is said again fits in as the selected text did', async (field, said, written) => {
  const [before = '', selected = '', after = ''] = field.split(/[[\]]/)
  for (const prefix of [before, before + selected]) {
    const rest = { fullText: before + selected + after, hasSelection: true, selectedText: selected }
    service.readField.mockResolvedValue(typedContext(prefix, rest))
    expect(before + joinedTo(await textAroundCaret(), said) + after).toBe(written)
  }
})

test('around a selection that its program tells wrongly, nothing is known', async () => {
  const rest = { fullText: '👍 I come tomorrow', hasSelection: true, selectedText: ' tomorro' }
  service.readField.mockResolvedValue(typedContext('👍 I come ', rest))
  expect(joinedTo(await textAroundCaret(), 'Today.')).toBe('Today.')
})

test('a password field is known also where nothing of what is typed may be read', async () => {
  service.readField.mockResolvedValue(null)
  for (const isPassword of [true, false]) {
    focus.isPassword = isPassword
    expect(await textAroundCaret()).toMatchObject({ isPassword })
    expect(await isPasswordFocused()).toBe(isPassword)
  }
})
