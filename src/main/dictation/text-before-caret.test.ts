import { expect, test, vi } from 'vitest'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { noteWritten, readTextAhead, textBeforeCaret } from './text-before-caret.ts'

const service = vi.hoisted(() => ({ isRunning: true, inputRevision: 1, readField: vi.fn<() => Promise<unknown>>() }))
vi.mock('../typing/input-telemetry-service.ts', () => ({ getInputTelemetryService: () => service }))

test('a slow field is known from the time of the recognition, unless its user went on', async () => {
  const field: Partial<TypedContext> = { isEditable: true, caretOffset: 6, prefix: 'Hello.', inputRevision: 1 }
  service.readField.mockResolvedValueOnce(field)
  await readTextAhead()
  service.readField.mockReturnValue(new Promise(() => {}))
  expect(await textBeforeCaret()).toBe('Hello.')
  service.inputRevision += 1
  expect(await textBeforeCaret()).toBe('')
})

test('a field that nobody can read holds what was dictated last, until its user goes on', async () => {
  const field: Partial<TypedContext> = { available: true, isEditable: false, caretOffset: null }
  service.readField.mockResolvedValue(field)
  noteWritten('See you at four.')
  expect(await textBeforeCaret()).toBe('See you at four.')
  service.readField.mockResolvedValue({ ...field, isPassword: true })
  expect(await textBeforeCaret()).toBe('')
  service.readField.mockResolvedValue(field)
  service.isRunning = false
  expect(await textBeforeCaret()).toBe('')
  service.isRunning = true
  service.inputRevision += 1
  expect(await textBeforeCaret()).toBe('')
})
