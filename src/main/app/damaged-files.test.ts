import { writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { callsOf } from '../../../desktop-stand-in/steering.ts'
import { closeCurrent, onDatabaseSetAside, openLocal } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { onDocumentSetAside, readStoredDocument } from '../system/stored-document.ts'
import { tellOfDamagedDatabase, tellOfDamagedDocument } from './damaged-files.ts'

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

test('so is a damaged list of the user’s own', () => {
  initInMemoryConfig({ language: 'en' })
  const path = folder.path('users', '_local', 'custom-instructions.json')
  writeFileSync(path, '{"items": [{"id": "o')
  expect(readStoredDocument(path)).toBeUndefined()
  onDocumentSetAside(tellOfDamagedDocument)
  const [[options]] = callsOf('dialog.showMessageBox') as [[{ message: string; detail: string }]]
  expect(options.message).toBe('Some of your settings could not be read')
  expect(basename(options.detail)).toMatch(/^custom-instructions\.json\.damaged-/)
})
