import { makeModules } from '../make-components.mjs'
import { hasWine } from '../setup.mjs'
import { prepareElectron, prepareWindowsElectron } from './electron.mjs'
import { prepareProgram } from './program.mjs'

/** Makes ready what the end-to-end tests run on. */
await Promise.all([
  prepareElectron(),
  prepareProgram(),
  ...(hasWine() ? [prepareWindowsElectron(), prepareProgram('win32-x64')] : []),
])

// Several tests pack it at the same time, and must not make this at the same time.
makeModules('linux-x64')
