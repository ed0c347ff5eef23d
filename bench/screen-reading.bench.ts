import { execFileSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { chromiumPath } from '../desktop-stand-in/chromium-path.ts'
import { openPixel } from '../e2e/support/pixel.ts'
import { startProgram } from '../e2e/support/program.ts'
import { report } from './support/figures.ts'

const ROUNDS = 20
const path = (name: string) => fileURLToPath(new URL(name, import.meta.url))

execFileSync(process.execPath, [path('../scripts/build.mjs')])
report('From the hotkey to the frozen screen', await freezeTimes())
report('From a mouse move to the painted selection of 5,000 words', await selectionTimes())

/** From the key press that the program hears until the display itself shows the overlay's frame. */
async function freezeTimes(): Promise<number[]> {
  const program = await startProgram()
  const { display } = program
  const durations: number[] = []
  try {
    const pixel = openPixel(display.name, 0, 400)
    const isFrozen = () => pixel.colour() !== '#000000'
    const becomes = async (wanted: boolean) => {
      const deadline = Date.now() + 10_000
      while (isFrozen() !== wanted) {
        if (Date.now() > deadline) throw new Error(`The screen didn't become ${wanted ? 'frozen' : 'free'}`)
        await new Promise((resolve) => setTimeout(resolve, 2))
      }
      return Date.now()
    }
    await program.main.waitForLoadState('load')
    for (let round = 0; round <= ROUNDS; round += 1) {
      const pressing = display.press('ctrl+alt+o')
      const frozenAt = await becomes(true)
      await pressing
      await new Promise((resolve) => setTimeout(resolve, 300))
      // The first makes the window and loads its page.
      if (round > 0) durations.push(frozenAt - lastPressAt(program.output()))
      await display.press('Escape')
      await becomes(false)
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
  } finally {
    await program.stop()
  }
  return durations
}

function lastPressAt(log: string): number {
  const [hours, minutes, seconds] =
    [...log.matchAll(/\[(\d+):(\d+):([\d.]+)\] .*pressed: "screen-ocr"/g)].at(-1)?.slice(1).map(Number) ?? []
  const time = new Date()
  time.setHours(hours ?? 0, minutes, 0, (seconds ?? 0) * 1000)
  return time.getTime()
}

async function selectionTimes(): Promise<number[]> {
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    chromiumSandbox: process.getuid?.() !== 0,
    args: ['--allow-file-access-from-files'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
    await page.addInitScript(() => {
      const hear: Record<string, (payload: unknown) => void> = {}
      const popupAPI = {
        send() {},
        on(name: string, callback: () => void) {
          hear[name] = callback
        },
      }
      Object.assign(globalThis, { popupAPI, hear })
    })
    await page.goto(`file://${path('../dist/renderer/popups/screen-ocr/index.html')}`)
    return await page.evaluate(async (rounds) => {
      const { hear } = globalThis as unknown as { hear: Record<string, (payload: unknown) => void> }
      const size = { width: 1920, height: 1080 }
      const words = Array.from({ length: 5000 }, (_, index) => {
        const line = Math.floor(index / 50)
        return { text: 'word', x: (index % 50) * 38, y: line * 10.8, width: 34, height: 9, line, index }
      })
      const lines = Array.from({ length: 100 }, (_, line) => ({
        ...{ x: 0, y: line * 10.8, width: 1900, height: 9 },
        ...{ start: line * 50, count: 50 },
      }))
      const session = {
        sessionId: 'a',
        image: new Uint8Array(),
        ...size,
        languages: [],
        language: 'auto',
        canSpeak: true,
        _i18n: {},
      }
      hear['screenOcr:session']?.(session)
      hear['screenOcr:recognized']?.({
        sessionId: 'a',
        ok: true,
        languages: [],
        result: { language: '', lines, words },
      })

      const point = (type: string, x: number, y: number) =>
        document
          .getElementById('stage')
          ?.dispatchEvent(new MouseEvent(type, { clientX: x, clientY: y, buttons: 1, detail: 1, bubbles: true }))
      const durations: number[] = []
      for (const startY of [3, 10]) {
        point('mousedown', 1, startY)
        for (let round = 0; round < rounds; round += 1) {
          await new Promise(requestAnimationFrame)
          const startedAt = performance.now()
          point('mousemove', 1919, 1079 - (round % 2) * 500)
          // The next task after a frame begins when that frame's layout and painting are done.
          await new Promise((resolve) =>
            requestAnimationFrame(() => {
              const { port1, port2 } = new MessageChannel()
              port1.onmessage = resolve
              port2.postMessage(0)
            }),
          )
          durations.push(performance.now() - startedAt)
        }
        point('mouseup', 1919, 1079)
      }
      return durations
    }, ROUNDS)
  } finally {
    await browser.close()
  }
}
