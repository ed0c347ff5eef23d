import { expect, test, vi } from 'vitest'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { readTextAhead, textBeforeCaret } from './text-before-caret.ts'

const service = vi.hoisted(() => ({ inputRevision: 1, readField: vi.fn<() => Promise<unknown>>() }))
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
