import { BrowserWindow } from 'electron'
import { beforeEach, expect, test } from 'vitest'
import { messagesTo, request, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { configSet, initInMemoryConfig, onConfigChanged } from './config-service.ts'
import { registerConfigHandlers } from './requests.ts'

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig()
  registerConfigHandlers()
})

test('windows hear of a written setting once, and of no language change or reset', async () => {
  const window = new BrowserWindow()
  const end = onConfigChanged(({ key, value }) => {
    if (key === 'autoLaunch' && value === true) configSet('autoLaunch', 1 as never)
  })
  await request('config:set', { key: 'autoLaunch', value: true })
  end()
  await request('config:setTheme', { theme: 'dark' })
  await request('config:setLanguage', { language: 'en' })
  await request('config:reset', { key: 'theme' })
  expect(messagesTo(window)).toMatchObject([
    { channel: 'config:changed', values: [{ key: 'autoLaunch', value: true, previousValue: false }] },
    { channel: 'config:changed', values: [{ key: 'theme', value: 'dark', previousValue: 'auto' }] },
  ])
  expect(await request('config:getLanguage')).toEqual({ success: true, data: 'en' })
  expect(await request('config:getTheme')).toEqual({ success: true, data: 'auto' })
})

test('an unknown key answers nothing, a malformed request a failure', async () => {
  expect(await request('config:get', { key: 'toString' })).toEqual({ success: true })
  expect(await request('config:get')).toMatchObject({ success: false, error: { code: 800 } })
  configSet('language', 'en')
  expect(await request('config:reset', 'theme')).toMatchObject({ success: false, error: { code: 804 } })
  expect(await request('config:getLanguage')).toEqual({ success: true, data: 'en' })
  expect(await request('config:set', { key: 'x', value: 1n })).toMatchObject({
    success: false,
    error: { code: 801, message: expect.stringContaining('Failed to write config key x: ') },
  })
})
