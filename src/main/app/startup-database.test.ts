import Connection from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { callsOf } from '../../../desktop-stand-in/steering.ts'
import { closeCurrent, isDatabaseOpen } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { openDatabase } from './startup-database.ts'

const folder = dataFolderPerTest()

test('a start behind another program’s lock says what it waits for, and goes on by itself', async () => {
  initInMemoryConfig({ language: 'en' })
  closeCurrent()
  const other = new Connection(folder.path('users', '_local', 'vyra.db'))
  other.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE')
  const opening = openDatabase()
  await vi.waitFor(() => expect(callsOf('dialog.showMessageBox')).toHaveLength(1), 5000)
  const [[{ message, signal }]] = callsOf('dialog.showMessageBox') as [[{ message: string; signal: AbortSignal }]]
  expect(message).toBe("Another program is using the app's data.")
  expect([isDatabaseOpen(), signal.aborted]).toEqual([false, false])
  other.close()
  await opening
  expect([isDatabaseOpen(), signal.aborted]).toEqual([true, true])
})
