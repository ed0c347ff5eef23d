import { app, BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { callsOf } from '../../../desktop-stand-in/steering.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { setupLifecycle } from './lifecycle.ts'

test('neither a window that refuses to close nor a disposer that hangs keeps the program alive', async () => {
  vi.useFakeTimers()
  setupLifecycle()
  setupLifecycle()
  app.on('window-all-closed', () => {})
  const ended = vi.fn()
  app.on('quit', ended)
  const disposed = vi.fn()
  getShutdownRegistry().register({ name: 'process', dispose: disposed })
  getShutdownRegistry().register({ name: 'hung', dispose: () => new Promise(() => {}) })
  const openHungWindow = () => new BrowserWindow({ show: false }).on('close', (event) => event.preventDefault())
  getShutdownRegistry().register({ name: 'telling of a failure', dispose: openHungWindow })
  const window = openHungWindow()

  app.quit()
  expect(disposed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(window.isDestroyed()).toBe(true)
  await vi.advanceTimersByTimeAsync(4001)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(disposed).toHaveBeenCalledOnce()
  expect(ended).toHaveBeenCalledOnce()
  expect(callsOf('app.exit')).toEqual([])
})
