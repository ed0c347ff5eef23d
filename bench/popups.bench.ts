import { execFileSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { startProgram } from '../e2e/support/program.ts'

const ROUNDS = 20

/** From the key press that the program hears to the second frame with the picker in it. */
execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const program = await startProgram()
const { display } = program
try {
  await program.main.waitForLoadState('load')
  const durations: number[] = []
  for (let round = 0; round <= ROUNDS; round += 1) {
    await display.press('ctrl+shift+v')
    const picker = await program.popup('history-popup')
    const paintedAt = await picker.evaluate(async () => {
      const page = globalThis as { paintedAt?: Promise<number>; nextPaint?: () => Promise<number> }
      const panel = document.getElementById('picker') as HTMLElement
      page.nextPaint ??= () =>
        new Promise((resolve) => {
          new MutationObserver((_changes, observer) => {
            if (!panel.classList.contains('is-shown')) return
            observer.disconnect()
            requestAnimationFrame(() => requestAnimationFrame(() => resolve(Date.now())))
          }).observe(panel, { attributeFilter: ['class'] })
        })
      const painted = await (page.paintedAt ?? Date.now())
      page.paintedAt = page.nextPaint()
      return painted
    })
    // The first show makes the window and loads its page: that is not what this is about.
    if (round > 0) durations.push(paintedAt - lastPressAt(program.output()))
    await display.press('Escape')
    await new Promise((resolve) => setTimeout(resolve, 400))
  }
  durations.sort((a, b) => a - b)
  const median = durations[ROUNDS / 2]
  process.stdout.write(
    `A picker that was shown before, from key press to picture: ${median} ms (slowest ${durations.at(-1)} ms)\n`,
  )
} finally {
  await program.stop()
}

function lastPressAt(log: string): number {
  const [hours, minutes, seconds] =
    [...log.matchAll(/\[(\d+):(\d+):([\d.]+)\] .*pressed: "history-popup"/g)].at(-1)?.slice(1).map(Number) ?? []
  const time = new Date()
  time.setHours(hours ?? 0, minutes, 0, (seconds ?? 0) * 1000)
  return time.getTime()
}
