import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { ErrorCode } from '../../../shared/errors.ts'
import { dataFolderPerTest } from '../../data/test-folder.ts'
import { MeetingDocTemplateService } from './meeting-doc-template-service.ts'

const data = dataFolderPerTest()

test('the four presets are always there, and only the user’s own templates can go', () => {
  const path = data.path('users/_local/meeting-doc-templates.json')
  const stored = () => JSON.parse(readFileSync(path, 'utf8')).items as { id: string }[] | null
  const open = () => {
    const service = new MeetingDocTemplateService()
    service.dispose()
    return service
  }
  const first = open()
  expect(first.getAll().map(({ name }) => name)).toEqual(['회의록', '보고서', '아이디어 노트', '마인드맵'])
  expect(existsSync(path) ? stored() : null).toBeNull()
  const own = first.create({ name: 'mine', description: '', systemPrompt: 'x' })
  expect(() => first.delete('builtin-minutes')).toThrow(
    expect.objectContaining({ code: ErrorCode.MeetingDocTemplateBuiltinDelete }),
  )
  expect([first.removeRemote('builtin-minutes'), first.removeRemote(own.id)]).toEqual([false, true])

  const document = JSON.parse(readFileSync(path, 'utf8'))
  writeFileSync(path, JSON.stringify({ ...document, items: document.items.slice(1) }))
  open()
  expect(stored()?.at(-1)?.id).toBe('builtin-minutes')
})
