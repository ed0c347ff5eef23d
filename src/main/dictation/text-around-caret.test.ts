import { expect, test, vi } from 'vitest'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypedAround } from '../system/typing-gap.ts'
import { isPasswordFocused, noteWritten, readTextAhead, textAroundCaret } from './text-around-caret.ts'

const service = vi.hoisted(() => ({ isRunning: true, inputRevision: 1, readField: vi.fn<() => Promise<unknown>>() }))
vi.mock('../typing/input-telemetry-service.ts', () => ({ getInputTelemetryService: () => service }))
const focus = vi.hoisted(() => ({ isPassword: false }))
vi.mock('../screen-context/uia-context-service.ts', () => ({
  getUiaContextService: () => ({ getSnapshot: async () => focus }),
}))

const before = async (typedLast: TypedAround['typedLast'] = null) => (await textAroundCaret({ typedLast })).before

test('a slow field is known from the time of the recognition, unless its user went on', async () => {
  const text = { caretOffset: 6, prefix: 'Hello.', fullText: 'Hello. Bye.' }
  const field: Partial<TypedContext> = { isEditable: true, inputRevision: 1, ...text }
  service.readField.mockResolvedValueOnce(field)
  await readTextAhead()
  service.readField.mockReturnValue(new Promise(() => {}))
  expect(await textAroundCaret({ typedLast: null })).toMatchObject({ before: 'Hello.', after: ' Bye.' })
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

test('a blank or a new line that was typed last stands there, also where a busy program doesn’t show it yet', async () => {
  const field: Partial<TypedContext> = { isEditable: true, caretOffset: 4, prefix: 'Next', fullText: 'Next' }
  service.readField.mockResolvedValue(field)
  expect([await before(), await before(' '), await before('\n')]).toEqual(['Next', 'Next ', 'Next'])
  service.readField.mockResolvedValue({ ...field, caretOffset: 5, prefix: 'Next ', fullText: 'Next ' })
  expect(await before(' ')).toBe('Next ')
  service.readField.mockResolvedValue({ ...field, caretOffset: 9, prefix: 'Hi,\nnext.', fullText: 'Hi,\nnext.' })
  expect(await before('\n')).toBe('Hi,\nnext.\n')
})

test('a password field is known also where nothing of what is typed may be read', async () => {
  service.readField.mockResolvedValue(null)
  for (const isPassword of [true, false]) {
    focus.isPassword = isPassword
    expect(await textAroundCaret({ typedLast: null })).toMatchObject({ isPassword })
    expect(await isPasswordFocused()).toBe(isPassword)
  }
})
