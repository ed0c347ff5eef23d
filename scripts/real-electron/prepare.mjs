import { makeModules } from '../make-components.mjs'
import { hasWine } from '../setup.mjs'
import { prepareElectron, prepareWindowsElectron } from './electron.mjs'
import { prepareProgram } from './program.mjs'

/** Makes ready what the end-to-end tests run on. */
async function prepare(fetchElectron, builtFor) {
  try {
    await fetchElectron()
  } catch (failure) {
    console.error(`Electron can't be fetched: ${failure.message}`)
    return
  }
  await prepareProgram(builtFor)
}

await Promise.all([
  prepare(prepareElectron),
  hasWine() && prepare(prepareWindowsElectron, { system: 'win32-x64', node: 16, chromium: 108 }),
])

// Several tests pack it at the same time, and must not make this at the same time.
makeModules('linux-x64')
