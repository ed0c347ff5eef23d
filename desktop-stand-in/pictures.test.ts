import { spawn } from 'node:child_process'
import { desktopCapturer, nativeImage, screen } from 'electron'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { end, openDisplay, until } from '../e2e/support/display.ts'
import { resetDesktop, setDisplays, surroundings } from './steering.ts'

beforeEach(resetDesktop)

/** Two columns, red and half-transparent blue, in the order blue, green, red, alpha. */
const TWO = Buffer.from([0, 0, 255, 255, 255, 0, 0, 128])

test('pictures keep their pixels through files, crops and changes of size', () => {
  const image = nativeImage.createFromBitmap(TWO, { width: 2, height: 1 })
  const again = nativeImage.createFromBuffer(image.toPNG())
  expect(again.getSize()).toEqual({ width: 2, height: 1 })
  expect(again.toBitmap()).toEqual(TWO)
  expect(again.crop({ x: 1, y: 0, width: 5, height: 5 }).toBitmap()).toEqual(TWO.subarray(4))
  expect(again.resize({ width: 1 }).toBitmap()).toEqual(Buffer.from([127, 0, 127, 191]))
  const large = again.crop({ x: 0, y: 0, width: 1, height: 1 }).resize({ width: 16, height: 8 })
  const photo = nativeImage.createFromBuffer(large.toJPEG(90))
  expect(photo.getSize()).toEqual({ width: 16, height: 8 })
  expect(photo.toBitmap()[2]).toBeGreaterThan(245)
  expect(nativeImage.createFromBuffer(Buffer.from('no picture')).isEmpty()).toBe(true)
})

test('each display is captured as it stands, in its own pixels', async () => {
  const display = await openDisplay('1920x1080')
  const terminal = spawn('xterm', ['-geometry', '60x20+100+100', '-bg', '#102030'], {
    env: { ...process.env, DISPLAY: display.name },
    stdio: 'ignore',
  })
  onTestFinished(async () => {
    await end(terminal)
    await display.stop()
  })
  vi.stubEnv('DISPLAY', display.name)
  surroundings.captureArea = (await import('./x-capture.ts')).captureArea
  setDisplays({ width: 960, height: 540, scaleFactor: 1.5 }, { x: 960, nativeOrigin: { x: 1440, y: 0 }, width: 480 })

  const thumbnailSize = { width: 1440, height: 810 }
  const pictures = async () => {
    const sources = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize })
    return sources.map(({ thumbnail }) => thumbnail)
  }
  const colour = Buffer.from([0x30, 0x20, 0x10, 255])
  await until('the terminal', async () =>
    (await pictures())[0]?.crop({ x: 300, y: 300, width: 1, height: 1 }).toBitmap().equals(colour),
  )
  expect((await pictures()).map((picture) => picture.getSize())).toEqual([thumbnailSize, { width: 360, height: 810 }])
})

test('displays that come, change and go are announced, and points are converted by the one that they lie on', () => {
  setDisplays({ scaleFactor: 1.5, width: 1280, height: 720 })
  const notices: string[] = []
  screen.on('display-added', (_event, { id }) => notices.push(`added ${id}`))
  screen.on('display-removed', (_event, { id }) => notices.push(`removed ${id}`))
  screen.on('display-metrics-changed', (_event, { id }, changed) => notices.push(`changed ${id} ${changed}`))
  setDisplays({ scaleFactor: 1.5, width: 1280, height: 720 }, { x: 1280, nativeOrigin: { x: 1920, y: 0 } })
  expect(screen.screenToDipPoint({ x: 2020, y: 50 })).toEqual({ x: 1380, y: 50 })
  expect(screen.dipToScreenRect(null, { x: 100, y: 100, width: 200, height: 100 })).toEqual({
    x: 150,
    y: 150,
    width: 300,
    height: 150,
  })
  setDisplays({ scaleFactor: 2, width: 1280, height: 720 })
  expect(notices).toEqual(['added 2', 'changed 1 scaleFactor', 'removed 2'])
})
