import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach } from 'vitest'
import { resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { closeCurrent, openLocal } from './database.ts'

/** Gives each test of a file an empty data folder with the local mode's database open. */
export function dataFolderPerTest(): { path(...names: string[]): string } {
  let folder = ''
  beforeEach(() => {
    resetDesktop()
    folder = mkdtempSync(join(tmpdir(), 'vyra-data-'))
    app.setPath('userData', folder)
    openLocal()
  })
  afterEach(() => {
    closeCurrent()
    rmSync(folder, { recursive: true, force: true })
  })
  return { path: (...names) => join(folder, ...names) }
}
