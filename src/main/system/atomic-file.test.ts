import { linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { reasonOf } from '../../shared/errors.ts'
import { writeUserFileAtomically } from './atomic-file.ts'
import { loadForeignFunctions } from './foreign-functions.ts'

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

test.runIf(process.platform === 'win32')('a file that another program holds open is named as such', () => {
  const folder = mkdtempSync(join(tmpdir(), 'export-'))
  const path = join(folder, 'meeting.docx')
  writeFileSync(path, 'earlier')
  const kernel = loadForeignFunctions().load('kernel32.dll')
  const open = kernel.func('CreateFileW', 'intptr_t', [
    'str16',
    'uint32',
    'uint32',
    'void *',
    'uint32',
    'uint32',
    'void *',
  ])
  const close = kernel.func('int __stdcall CloseHandle(intptr_t handle)')
  const [toRead, sharedForReading, existing] = [0x80000000, 1, 3]
  const held = open(path, toRead, sharedForReading, null, existing, 0, null)
  const write = () => writeUserFileAtomically(path, 'new')
  let failure: unknown
  try {
    write()
  } catch (thrown) {
    failure = thrown
  }
  expect(reasonOf(failure)).toEqual({ key: 'error.fileBusy' })
  close(held)
  write()
  expect(readFileSync(path, 'utf8')).toBe('new')
  rmSync(folder, { recursive: true })
})
