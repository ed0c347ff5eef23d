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
