import { expect, test } from 'vitest'
import { normalizeLoopbackUrl } from './loopback.ts'

test.each([
  ['http://localhost:11434/', 'http://127.0.0.1:11434'],
  ['http://LOCALHOST.:11434/api/', 'http://127.0.0.1:11434/api'],
  ['http://localhost:80', 'http://127.0.0.1'],
  ['http://localhost:99999/x', 'http://127.0.0.1:99999/x'],
  ['localhost:11434', 'localhost:11434'],
  ['http://127.0.0.1:5000/', 'http://127.0.0.1:5000/'],
  ['http://localhost.example:5000/', 'http://localhost.example:5000/'],
  ['', ''],
])('%s becomes %s', (given, normalized) => {
  expect(normalizeLoopbackUrl(given)).toBe(normalized)
})
