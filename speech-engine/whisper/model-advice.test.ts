import { expect, test } from 'vitest'
import { bestModel } from './model-advice.ts'

test('the model to begin with is the best that the machine carries', () => {
  const machines = [
    { model: 'large-v3-turbo', seconds: 0, memory: 16e9 },
    { model: 'small', seconds: 0, memory: 4e9 },
    { model: 'medium', seconds: 0.005, memory: 16e9 },
    { model: 'small', seconds: 0.01, memory: 16e9 },
    { model: 'base', seconds: 0.04, memory: 16e9 },
    { model: 'tiny', seconds: 0.3, memory: 16e9 },
    { model: 'tiny', seconds: 0.01, memory: 0.2e9 },
  ]
  for (const { model, seconds, memory } of machines) expect(bestModel(seconds, memory)).toBe(model)
})
