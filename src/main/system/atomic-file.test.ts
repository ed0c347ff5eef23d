import { linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeUserFileAtomically } from './atomic-file.ts'

test.runIf(process.platform !== 'win32')('a user’s file is replaced, never written over', () => {
  const folder = mkdtempSync(join(tmpdir(), 'export-'))
  const at = (name: string) => join(folder, name)
  writeFileSync(at('words.json'), 'earlier', { mode: 0o644 })
  linkSync(at('words.json'), at('same file'))
  symlinkSync('words.json', at('link.json'))
  writeUserFileAtomically(at('link.json'), 'new')
  expect(['same file', 'words.json', 'link.json'].map((name) => readFileSync(at(name), 'utf8'))).toEqual([
    'earlier',
    'new',
    'new',
  ])
  expect(statSync(at('words.json')).mode & 0o777).toBe(0o644)
  expect(readdirSync(folder)).toHaveLength(3)
  rmSync(folder, { recursive: true })
})
