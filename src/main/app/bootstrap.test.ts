import { expect, test, vi } from 'vitest'
import { callsOf, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { setIsQuitting } from '../system/run-state.ts'
import { runSteps } from './bootstrap.ts'
import { openStartupDatabase } from './startup-database.ts'

test('goes on without what it can spare, and ends with a message without the rest', async () => {
  resetDesktop()
  const started: string[] = []
  const step = (name: string, critical: boolean, failure?: Error) => ({
    name,
    critical,
    async start() {
      started.push(name)
      if (failure) throw failure
    },
  })
  await runSteps([
    step('tray', false, new Error('no tray')),
    step('database', true, new Error('disk full')),
    step('create-windows', true),
  ])
  expect(started).toEqual(['tray', 'database'])
  expect(callsOf('dialog.showMessageBox')).toEqual([
    [
      expect.objectContaining({
        title: 'VYRA-ZARED 초기화 실패',
        detail: expect.stringContaining('문제가 생겼습니다.'),
      }),
    ],
  ])
  expect(callsOf('app.quit')).toHaveLength(1)
})

test('starts nothing more once the user has quit', async () => {
  setIsQuitting(false)
  const late = vi.fn()
  await runSteps([
    { name: 'llm-polling', critical: false, start: async () => setIsQuitting(true) },
    { name: 'auto-update', critical: false, start: late },
  ])
  expect(late).not.toHaveBeenCalled()
})

test('opens the account’s database, and the local one when that fails', () => {
  const warn = vi.fn()
  const opened = (dbPath: string) => ({ created: false, dbPath })
  const ports = { storedAccountUserId: () => 'ann', openForUser: opened, openLocal: () => opened('local'), warn }
  expect(openStartupDatabase(ports)).toMatchObject({ dbPath: 'ann', accountUserId: 'ann' })
  expect(warn).not.toHaveBeenCalled()

  const damaged = () => {
    throw new Error('damaged')
  }
  expect(openStartupDatabase({ ...ports, openForUser: damaged })).toEqual(opened('local'))
  expect(openStartupDatabase({ ...ports, storedAccountUserId: damaged })).toEqual(opened('local'))
  expect(warn.mock.calls).toEqual([
    ['Account DB open failed at startup — falling back to local mode: damaged'],
    ['Stored account lookup failed: damaged'],
  ])
  expect(() => openStartupDatabase({ ...ports, storedAccountUserId: () => null, openLocal: damaged })).toThrow(
    'damaged',
  )
})
