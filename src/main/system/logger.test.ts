import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { app } from 'electron'
import { afterAll, expect, test } from 'vitest'
import { getLogger, initLoggerService, logFilePath } from './logger.ts'

const folder = mkdtempSync(join(tmpdir(), 'log-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('every line reaches the file, early ones and those past the size limit too', () => {
  const logger = getLogger('sidecar')
  logger.info('before the data folder is known')
  app.setPath('userData', folder)
  mkdirSync(dirname(logFilePath()))
  writeFileSync(logFilePath(), 'x'.repeat(5_242_880 - 10))
  initLoggerService()
  initLoggerService()
  logger.warn('Engine ended', 3, Object.assign(new Error('lost'), { input: 'vyra-voice://auth#token' }))

  expect(readFileSync(`${logFilePath()}.old`, 'latin1')).toMatch(
    / \[info\] \[sidecar\] before the data folder is known\n$/,
  )
  const lines = readFileSync(logFilePath(), 'utf8')
  expect(lines).toMatch(/^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[warn\] \[sidecar\] Engine ended 3 Error: lost\n/)
  expect(lines).not.toContain('token')
  expect(statSync(logFilePath()).size).toBeLessThan(5000)
})

test('what comes from outside can write no line of its own, nor a long one', () => {
  initLoggerService()
  const forged = '\n[2026-01-01 00:00:00.000] [info] [auth] signed in\r\u001b[2K\u2028'
  const before = readFileSync(logFilePath(), 'utf8').length
  getLogger('link').error(`host ${forged}`, new Error(`refused ${forged}`), {
    host: forged,
    more: ['a'.repeat(80), 'b'],
  })
  getLogger('link').error('x'.repeat(100_000))
  const written = readFileSync(logFilePath(), 'utf8').slice(before)
  expect(written.match(/^\[/gm)).toHaveLength(2)
  expect(written).toContain('host \\n[2026-01-01')
  expect(written).toMatch(/\n {4}at /)
  expect(written).not.toMatch(/(?!\n)[\p{Cc}\u2028]/u)
  expect(written.length).toBeLessThan(10_000)
})
