import { expect, test } from 'vitest'
import { normalizeLoopbackUrl, withProtocol } from './loopback.ts'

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

test.each([
  ['localhost:5000', 'http://localhost:5000'],
  ['127.0.0.1:8000/v1', 'http://127.0.0.1:8000/v1'],
  ['speech.example:8000', 'https://speech.example:8000'],
  ['http://speech.example', 'http://speech.example'],
  ['', ''],
])('%s is asked at %s', (written, address) => {
  expect(withProtocol(written)).toBe(address)
})
