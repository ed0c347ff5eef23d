import { expect, test } from 'vitest'
import { installedInstead } from './installed-model.ts'

const GIGABYTES: Record<string, number> = { 'llama3.3:70b': 43, 'gpt-oss:120b-cloud': 0 }

test.each<[chosen: string, installed: string[], instead: string | undefined]>([
  ['gemma4:e4b', ['bge-m3:latest', 'gpt-oss:120b-cloud', 'llama3.3:70b', 'llama3.2:3b', 'qwen2.5:3b'], 'llama3.2:3b'],
  ['gemma4:e4b', ['llama3.2:3b', 'gemma4:e4b'], undefined],
  ['gemma4:e4b', ['embeddinggemma:latest'], undefined],
  ['mistral:7b', ['llama3.2:3b'], undefined],
])('who is to use %s and has %j uses %s instead', (chosen, installed, instead) => {
  const models = installed.map((name) => ({ name, sizeBytes: (GIGABYTES[name] ?? 2) * 1e9 }))
  expect(installedInstead(chosen, models)).toBe(instead)
})
