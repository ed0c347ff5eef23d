import { execFileSync } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { openAccessibleDesktop } from '../e2e/support/accessible-desktop.ts'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { startModelServer } from '../outside/model-server/server.ts'
import { initInMemoryConfig } from '../src/main/settings/config-service.ts'
import { getSuggestionService } from '../src/main/suggestions/suggestion-service.ts'
import type { TypedContext } from '../src/shared/typing/typed-context.ts'
import { report } from './support/figures.ts'

/** No more than may be asked for in a minute. */
const ROUNDS = 15
/** From the last key to the reading that asks the model. */
const PRESCRIBED_WAIT_MS = 780

execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const models = await startModelServer()
const display = await openDisplay()
const desktop = await openAccessibleDesktop(display)
const program = await startProgram({
  args: ['--autostart'],
  display,
  environment: desktop.environment,
  // Checks for typos would take the answers that are meant for suggestions.
  settings: {
    onboardingCompleted: true,
    suggestionEnabled: true,
    typoAutoCorrectEnabled: false,
    ollamaServerUrl: models.url,
  },
})
const delays: number[] = []
try {
  await until('the program', () => program.output().includes('Main window shown'))
  models.planAlways('/api/generate', { reply: '' })
  await desktop.openEditor()
  await display.type('Please write')
  await until('the model', () => program.output().includes('워밍업 완료'))
  for (let round = 0; round <= ROUNDS; round += 1) {
    const word = `word${String.fromCharCode(97 + round)}`
    models.plan('/api/generate', { reply: ` ${word} and more` })
    await display.type(' it')
    const typedAt = Date.now()
    const overlay = await program.popup('suggestion-overlay')
    const paintedAt = await overlay.evaluate(async (sought) => {
      while (!document.getElementById('candidates')?.textContent?.includes(sought)) {
        await new Promise(requestAnimationFrame)
      }
      await new Promise(requestAnimationFrame)
      return Date.now()
    }, word)
    // The first show makes the window.
    if (round > 0) delays.push(paintedAt - typedAt - PRESCRIBED_WAIT_MS)
    await pause(1300)
  }
} finally {
  await program.stop()
  await desktop.stop()
  await display.stop()
  await models.close()
}
report('first words on the screen, after the waits that are meant', delays)

initInMemoryConfig({ suggestionEnabled: true })
const suggestions = getSuggestionService()
const prefix = 'This sentence goes on and on. '.repeat(200)
const context = { prefix, isEditable: true, editedSinceFocus: true, typedRecently: true, idleMs: 380 } as TypedContext
const decisions = Array.from({ length: 5000 }, (_, index) => {
  const startedAt = performance.now()
  suggestions.handleTypingContext({ ...context, prefix: `${prefix}${index}` })
  return performance.now() - startedAt
})
report('deciding on one reading', decisions)
process.exit(0)
