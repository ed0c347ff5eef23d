import { prepareElectron } from './electron.mjs'
import { prepareProgram } from './program.mjs'

/** Makes ready what the end-to-end tests run on. Where Electron can't be fetched, the stand-in takes its place. */
try {
  await prepareElectron()
} catch (failure) {
  console.error(`Electron can't be fetched: ${failure.message}`)
  process.exit()
}
await prepareProgram()
