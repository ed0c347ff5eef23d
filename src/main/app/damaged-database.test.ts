import { writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { callsOf } from '../../../desktop-stand-in/steering.ts'
import { closeCurrent, onDatabaseSetAside, openLocal } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { tellOfDamagedDatabase } from './damaged-database.ts'

const folder = dataFolderPerTest()

test('damage found before there is a window is told afterwards, with the name of the file that was kept', () => {
  initInMemoryConfig()
  configSet('language', 'en')
  closeCurrent()
  writeFileSync(folder.path('users', '_local', 'vyra.db'), 'no database '.repeat(999))
  openLocal()
  expect(callsOf('dialog.showMessageBox')).toEqual([])
  onDatabaseSetAside(tellOfDamagedDatabase)
  const [[options]] = callsOf('dialog.showMessageBox') as [[{ message: string; detail: string }]]
  expect(options.message).toBe('Your records could not be read')
  expect(basename(options.detail)).toMatch(/^vyra\.damaged-.*\.db$/)
})
