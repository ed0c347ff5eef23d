import { expect, test } from 'vitest'
import { localInferenceCpuOptions } from './local-llm-service.ts'
import { parseKeepAliveMs } from './model-residency.ts'

test.each([
  ['10m', 600_000],
  ['1h30m', 5_400_000],
  ['250ms', 250],
  ['1.5h', 5_400_000],
  ['600', 600_000],
  [0, 0],
  [-1, Infinity],
  ['-5m', Infinity],
  ['', 300_000],
  ['5d', 300_000],
  ['10 m', 300_000],
  ['1m30', 300_000],
])('keep-alive %s lasts %d ms', (value, milliseconds) => {
  expect(parseKeepAliveMs(value)).toBe(milliseconds)
})

test.each([
  ['http://127.0.0.5:1', true],
  ['http://[::1]:1', true],
  ['http://192.168.0.2:1', false],
  ['nonsense', false],
])('limits the processors of %s: %s', (url, isLimited) => {
  expect('num_thread' in localInferenceCpuOptions(url)).toBe(isLimited)
})
