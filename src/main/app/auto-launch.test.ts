import { app } from 'electron'
import { expect, test } from 'vitest'
import { callsOf, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { launchedAtLogin } from '../system/run-state.ts'
import { getAutoLaunchService } from './auto-launch.ts'
import { initConfigEffects } from './settings-effects.ts'

test('the system follows the setting, and is asked as it was told', () => {
  resetDesktop()
  initInMemoryConfig({ autoLaunch: false })
  const service = getAutoLaunchService()
  app.setLoginItemSettings({ openAtLogin: true })
  service.syncWithConfig()
  expect(service.isEnabled()).toBe(false)
  service.syncWithConfig()
  expect(callsOf('app.setLoginItemSettings').slice(1)).toEqual([
    [{ openAtLogin: false, args: [process.cwd(), '--autostart'] }],
  ])

  initConfigEffects()
  configSet('autoLaunch', true)
  expect(service.isEnabled()).toBe(true)
  configSet('autoLaunch', 'yes' as never)
  expect(service.isEnabled()).toBe(false)
  expect(configGet('autoLaunch')).toBe(false)
})

test('only the whole argument marks a start at login', () => {
  expect(launchedAtLogin(['program', '--autostart'])).toBe(true)
  expect(launchedAtLogin(['program', '--autostart=1', 'x--autostart'])).toBe(false)
})
