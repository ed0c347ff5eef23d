import { beforeEach, expect, test, vi } from 'vitest'
import {
  createBuiltinInstructions,
  editedPrompt,
  inUserLanguage,
  promptToEdit,
} from '../../shared/instructions/builtin-instructions.ts'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import { emitAccountScopeChanged } from '../data/account-scope.ts'
import type { CollectionFactory } from '../data/account-scoped-list.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'
import { CustomInstructionService } from './custom-instruction-service.ts'

const documents = new Map<string, unknown>()
let isReadable: boolean
let isFull: boolean
const factory: CollectionFactory = <Item>(_name: string, scopeId: string) => {
  if (!isReadable) throw new Error('locked')
  const meta = new Map<string, string>()
  return {
    load: () => structuredClone(documents.get(scopeId)) as Item[] | undefined,
    save: (items: readonly Item[]) => {
      if (isFull) throw new Error('no space left')
      documents.set(scopeId, structuredClone(items))
    },
    getMeta: (key: string) => meta.get(key),
    setMeta: (key: string, value: string) => void meta.set(key, value),
  }
}

const own = (id: string, order: number): CustomInstruction => ({
  id,
  name: id,
  description: '',
  prompt: id,
  icon: 'Edit',
  isBuiltin: false,
  order,
  createdAt: 1,
  updatedAt: 1,
})
const stored = () => documents.get('_local') as CustomInstruction[]
const open = () => {
  const service = new CustomInstructionService(factory)
  service.initialize()
  return service
}
const names = (service: CustomInstructionService) => service.getAll().map(({ id }) => id.replace('builtin-', ''))
const pushed = vi.spyOn(syncQueue, 'pushOne')

beforeEach(() => {
  emitAccountScopeChanged('_local')
  initInMemoryConfig()
  documents.clear()
  isReadable = true
  isFull = false
  pushed.mockClear()
})

const PRESETS = ['clean-speech', 'translate', 'summarize', 'formal', 'explain-code', 'free-prompt']

test('a preset that is new comes first, and loading stores nothing', () => {
  expect(names(open())).toEqual(PRESETS)
  expect(stored()).toBeUndefined()
  const older = [own('mine', 0), ...createBuiltinInstructions(1).slice(0, 5)]
  documents.set('_local', older)
  expect(names(open())).toEqual(['free-prompt', 'mine', ...PRESETS.slice(0, 5)])
  expect(stored()).toEqual(older)
})

test('what cannot be stored fails and changes nothing', () => {
  documents.set('_local', [own('mine', 0)])
  const service = open()
  const before = service.getAll()
  isFull = true
  const changes = [
    () => service.create({ name: 'new', description: '', prompt: 'x' }),
    () => service.update('mine', { prompt: 'y' }),
    () => service.delete('mine'),
  ]
  for (const change of changes) expect(change).toThrow('no space left')
  expect(service.getAll()).toEqual(before)
  expect(pushed).not.toHaveBeenCalled()
})

test('a list that cannot be read is not written over', () => {
  documents.set('_local', [own('mine', 0)])
  isReadable = false
  const service = open()
  service.create({ name: 'new', description: '', prompt: 'x' })
  expect(stored()).toEqual([own('mine', 0)])
})

test('each account has its own list', () => {
  const service = open()
  service.create({ name: 'local', description: '', prompt: 'x' })
  documents.set('someone', [...createBuiltinInstructions(1), own('theirs', 6)])
  emitAccountScopeChanged('someone')
  expect(names(service)).toContain('theirs')
  expect(stored().map(({ name }) => name)).toContain('local')
})

test('checks lengths as the user counts them', () => {
  const service = open()
  const draft = (name: string) => ({ name, description: '', prompt: 'x' })
  expect(service.create(draft(` ${'😀'.repeat(80)} `)).name).toBe('😀'.repeat(80))
  expect(() => service.create(draft('가'.repeat(81)))).toThrow('Instruction name is too long (max 80 characters)')
  const { id } = service.create(draft('a'))
  expect(() => service.update(id, { prompt: '  ' })).toThrow('Instruction prompt is empty')
  expect(service.getById(id)?.prompt).toBe('x')
})

test('of a preset only the prompt changes, and it stays', () => {
  const service = open()
  expect(service.update('builtin-formal', { name: 'x', prompt: 'new' })).toMatchObject({
    name: '전문 리라이트',
    prompt: 'new',
  })
  expect(pushed).toHaveBeenCalledWith('builtin_instructions', 'builtin-formal', expect.arrayContaining(['prompt']))
  service.update('builtin-formal', { name: 'x' })
  expect(pushed).toHaveBeenCalledTimes(1)
  expect(service.delete('builtin-formal')).toBe(false)
  service.applyRemote({ ...own('builtin-formal', 0) })
  expect(service.getById('builtin-formal')?.prompt).toBe('new')
  service.resetBuiltins()
  expect(service.getById('builtin-formal')?.prompt).toMatch(/^다음 텍스트를 격식/)
})

test('reorders what is named and lets the rest follow', () => {
  documents.set('_local', [...createBuiltinInstructions(1), own('A', 6), own('B', 7)])
  const service = open()
  service.reorder(['B', 'missing', 'A', 'B'])
  expect(names(service)).toEqual(['B', 'A', ...PRESETS])
  expect(service.getAll().map(({ order }) => order)).toEqual([0, 2, 2, 3, 4, 5, 6, 7])
  expect(pushed.mock.calls).toEqual([
    ['custom_instructions', 'B', ['order']],
    ['custom_instructions', 'A', ['order']],
  ])
})

test('a preset is edited in the program’s language, and stays as it was when nothing was changed', () => {
  for (const { id, prompt } of createBuiltinInstructions(0)) {
    for (const locale of ['ko', 'en', 'de']) {
      const shown = promptToEdit({ id, prompt }, locale)
      expect(/[가-힣]/.test(shown)).toBe(locale === 'ko' && id !== 'builtin-free-prompt')
      expect(editedPrompt(id, shown, locale)).toBe(prompt)
      expect(editedPrompt(id, `${shown} More.`, locale)).toBe(`${shown} More.`)
    }
  }
})

test('presets are shown in the user’s language, and keep their own texts', () => {
  const preset = createBuiltinInstructions(0)[1] as CustomInstruction
  const { name, description, prompt } = inUserLanguage(preset, getI18n('en').t)
  expect([name, description, prompt]).toEqual(['Translate', 'Translates the text into another language', preset.prompt])
  expect(inUserLanguage(preset, getI18n('ko').t)).toEqual(preset)
  const own = { ...preset, id: 'own', isBuiltin: false }
  expect(inUserLanguage(own, getI18n('en').t)).toBe(own)
})
