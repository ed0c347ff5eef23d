import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { closeDataFolder } from './data-folder.ts'

test.runIf(process.platform !== 'win32')('a new data folder and one from before are closed to other users', () => {
  const parent = mkdtempSync(join(tmpdir(), 'data-'))
  const [fresh, open] = [join(parent, 'config', 'fresh'), join(parent, 'open')]
  mkdirSync(open, { mode: 0o755 })
  for (const folder of [fresh, open]) {
    closeDataFolder(folder)
    expect(statSync(folder).mode & 0o777).toBe(0o700)
  }
  rmSync(parent, { recursive: true })
})
