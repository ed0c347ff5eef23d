import { expect, test } from 'vitest'
import { prefixKeywords } from '../../shared/dictation/zared-command-policy.ts'
import { configGet, initInMemoryConfig } from '../settings/config-service.ts'
import { ZaredCommandService } from './zared-command-service.ts'

const start = () => {
  const service = new ZaredCommandService()
  service.initialize()
  service.initDefaultKeywords()
  return service
}

test('starts with the default commands and keeps what the user changes', () => {
  initInMemoryConfig()
  const first = start()
  expect(first.match('요약해줘 오늘 회의')).toMatchObject({
    instructionId: 'builtin-summarize',
    cleanedText: '오늘 회의',
  })
  expect(first.match(' 오늘 ')).toMatchObject({ matched: false, cleanedText: ' 오늘 ' })
  first.setKeywordsForInstruction('mine', prefixKeywords(['할 일']))
  first.setEnabled(true)
  const second = start()
  expect(second.isEnabled()).toBe(true)
  expect(second.match('할 일 우유 사기')).toMatchObject({ instructionId: 'mine', cleanedText: '우유 사기' })
  expect(second.getAllRules().at(-1)).toMatchObject({ instructionId: 'mine', priority: 5, enabled: true })
})

test('renews old defaults once, and stores them', () => {
  const rule = { id: 'a', instructionId: 'builtin-formal', enabled: true, priority: 0 }
  initInMemoryConfig({ zaredCommandRules: [{ ...rule, keywords: prefixKeywords(['다듬어줘', '다듬기', 'polish']) }] })
  expect(start().match('다듬기 수업 알려 줘').matched).toBe(false)
  expect(configGet('zaredCommandRules')).toMatchObject([{ id: 'a', keywords: { length: 5 } }])
})
