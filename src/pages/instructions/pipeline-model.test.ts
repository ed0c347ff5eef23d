import { expect, test } from 'vitest'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import {
  COMMAND_NONE,
  commandSaveError,
  commandSelection,
  commandSelections,
  commandTestRequest,
  moveInstructionInPipeline,
  resolveCommandPipeline,
  toggleInstructionInPipeline,
} from './pipeline-model.ts'

const listed = ['c', 'b', 'a'].map((id) => ({ id, name: id.toUpperCase(), prompt: `${id} {{text}}` }))
const resolve = (defaultLLMAction: string, activeInstructionId = '') =>
  resolveCommandPipeline({ defaultLLMAction, activeInstructionId }, listed as CustomInstruction[])

test.each([
  ['none', 'a', 'raw', COMMAND_NONE, 'raw'],
  ['custom', 'gone', 'instruction-missing', '', 'missing'],
  ['custom', 'gone, b', 'instruction', 'b', 'custom'],
  ['custom', ' a, b ,,a,c', 'instructions', 'a,b,c', 'custom'],
  ['refine', 'a', 'action', '', 'refine'],
  ['chain', '', 'action', '', 'chain'],
])('"%s" with "%s" is %s', (action, ids, kind, selection, tried) => {
  const pipeline = resolve(action, ids)
  expect(pipeline.kind).toBe(kind)
  expect(commandSelection(pipeline)).toBe(selection)
  const request = commandTestRequest(pipeline, ' hello ', 'en')
  expect(request.ok ? request.params.action : request.reason).toBe(tried)
  expect(commandTestRequest(pipeline, ' ', 'en')).toEqual({ ok: false, reason: 'empty' })
})

test('steps are appended, moved and taken out', () => {
  expect(toggleInstructionInPipeline('b,a', ' c ')).toEqual(['b', 'a', 'c'])
  expect(toggleInstructionInPipeline('b,a', 'b')).toEqual(['a'])
  expect(moveInstructionInPipeline('a,b,c', 'c', 'up')).toEqual(['a', 'c', 'b'])
  for (const [id, direction] of [
    ['a', 'up'],
    ['c', 'down'],
    ['x', 'down'],
  ] as const) {
    expect(moveInstructionInPipeline('a,b,c', id, direction)).toEqual(['a', 'b', 'c'])
  }
  expect(commandSelections(resolve('custom', 'c,a'))).toEqual(['c', 'a'])
})

test('limits count characters as people do, and a refusal is known by its words', () => {
  const draft = { name: 'n'.repeat(80), description: '', prompt: '😀'.repeat(4000) }
  expect(commandSaveError(draft)).toBeNull()
  expect(commandSaveError({ ...draft, name: 'n'.repeat(81) })).not.toBeNull()
})
