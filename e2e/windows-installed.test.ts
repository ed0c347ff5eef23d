import { execFileSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'
import { installWindowsProgram } from './support/windows/installed.ts'
import { startWindowsSession, type WindowsSession } from './support/windows/session.ts'

const folder = mkdtempSync(join(tmpdir(), '새 폴더 vyra-windows-'))

let program: string
let session: WindowsSession
beforeAll(async () => {
  program = await installWindowsProgram(folder)
  const recording = join(folder, 'sentence.wav')
  execFileSync('sox', [join(import.meta.dirname, 'recordings/ko-report.flac'), '-b', '16', recording])
  session = await startWindowsSession({ language: 'ko' }, { program, recording })
  await session.machine.open('Notepad', 'notepad')
})
afterAll(async () => {
  await session?.stop()
  removeFolder(folder)
})

test('what is in the installer alone understands a sentence, writes it, and corrects what is typed', async () => {
  const { machine, speak, reads, logged } = session
  await speak()
  await logged(/Recognised by Whisper/)
  await until('the words', async () => /금요일까지 .*보고서/.test(await machine.desk.text()))
  await machine.desk.fill('')
  await machine.display.type('teh ')
  // Its engine has read the field.
  await reads('the ')
})
