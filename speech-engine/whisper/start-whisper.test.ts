import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startWhisper } from './start-whisper.ts'

test.skipIf(process.platform === 'win32')('a model that never finishes loading holds up nobody for good', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'frozen-model-'))
  const neverRead = join(folder, 'model.bin')
  execFileSync('mkfifo', [neverRead])
  try {
    await expect(startWhisper(neverRead, { givesWay: false }, 200)).rejects.toThrow(/abort/)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
