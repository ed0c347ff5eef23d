import { openLastingDisplay } from '../e2e/support/lasting-display.ts'

const PRESSES = 100_000

/** A key that is bound to nothing, typed through the hook's own listeners. */
process.env.DISPLAY = await openLastingDisplay()
const { getKeyBindingService } = await import('../src/main/keys/key-binding-service.ts')
const { initInMemoryConfig } = await import('../src/main/settings/config-service.ts')
const { tellOfInput } = await import('../src/main/system/global-input-hook.ts')
initInMemoryConfig()
const service = getKeyBindingService()
service.loadFromConfig()
service.start()

const letters = [30, 48, 46, 32, 18]
const event = (index: number) => ({
  keycode: letters[index % letters.length] ?? 0,
  time: index,
  ctrlKey: false,
  altKey: false,
  shiftKey: false,
  metaKey: false,
})
function type(count: number): number {
  const startedAt = performance.now()
  for (let index = 0; index < count; index += 1) {
    tellOfInput('keydown', event(index))
    tellOfInput('keyup', event(index))
  }
  return ((performance.now() - startedAt) * 1000) / count
}

type(PRESSES / 10)
process.stdout.write(`One unbound key, pressed and released: ${type(PRESSES).toFixed(2)} µs\n`)
process.exit(0)
