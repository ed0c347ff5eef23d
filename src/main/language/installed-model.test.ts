import { expect, test } from 'vitest'
import { installedInstead } from './installed-model.ts'

const GIGABYTES: Record<string, number> = { 'llama3.3:70b': 43, 'gpt-oss:120b-cloud': 0 }

test.each<[installed: string[], used: string]>([
  [['bge-m3:latest', 'gpt-oss:120b-cloud', 'llama3.3:70b', 'qwen2.5-coder:7b', 'llama3.2:3b'], 'llama3.2:3b'],
  [['llama3.2:3b', 'gemma4:e2b'], 'gemma4:e2b'],
  [['gemma4:e2b', 'gemma4:e4b'], 'gemma4:e4b'],
  [['embeddinggemma:latest'], 'gemma4:e4b'],
])('who is to use gemma4:e4b and has %j uses %s', (installed, used) => {
  const models = installed.map((name) => ({ name, sizeBytes: (GIGABYTES[name] ?? 2) * 1e9 }))
  expect(installedInstead('gemma4:e4b', models)).toBe(used)
})
