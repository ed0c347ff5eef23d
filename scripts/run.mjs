import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { buildIfChanged } from './build.mjs'
import { buildWhisperInBackground } from './build-whisper.mjs'
import { prepareElectron as prepareOlderElectron } from './real-electron/electron.mjs'
import { prepareProgram } from './real-electron/program.mjs'
import { canSandbox, endWith, hasElectron, root } from './setup.mjs'

const values = process.argv.slice(2)

if (hasElectron()) await buildIfChanged()

const environment = {
  NODE_ENV: 'production',
  // Compiled code is kept for the next start, that of the speech engine as well.
  NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
  ...process.env,
}
// Editors set it for their own terminals; with it Electron would be a mere Node.
delete environment.ELECTRON_RUN_AS_NODE

const switches = canSandbox() ? [] : ['--no-sandbox']
const [electron, program] = hasElectron()
  ? [createRequire(import.meta.url)('electron'), root]
  : [join(await prepareOlderElectron(), 'electron'), await prepareProgram()]
endWith(spawn(electron, [...switches, program, ...values], { stdio: 'inherit', env: environment }))
buildWhisperInBackground()
