import { spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { buildIfChanged } from './build.mjs'
import { prepareWhisper } from './build-whisper.mjs'
import { prepareElectron as prepareOlderElectron } from './real-electron/electron.mjs'
import { prepareProgram } from './real-electron/program.mjs'
import { endWith, root } from './setup.mjs'

const environment = {
  NODE_ENV: 'production',
  // Compiled code is kept for the next start, that of the speech engine as well.
  NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
  ...process.env,
}
// Editors set it for their own terminals; with it Electron would be a mere Node.
delete environment.ELECTRON_RUN_AS_NODE

const whisper = prepareWhisper()
const [electron, program] = downloadElectron()
  ? [createRequire(import.meta.url)('electron'), root]
  : [join(await prepareOlderElectron(), 'electron'), await prepareProgram().catch(nameMissingCompiler)]
if (program === root) await buildIfChanged()
const values = [...(canSandbox() ? [] : ['--no-sandbox']), program, ...process.argv.slice(2)]
await whisper
endWith(spawn(electron, values, { stdio: 'inherit', env: environment }))

/** Electron is no part of its package. On Linux an older one comes from npm where it can't be downloaded. */
function downloadElectron() {
  const folder = join(root, 'node_modules/electron')
  const isThere = () => existsSync(join(folder, 'path.txt'))
  if (isThere()) return true
  console.error('Downloading Electron …')
  const { stderr } = spawnSync(process.execPath, [join(folder, 'install.js')], { encoding: 'utf8' })
  if (isThere()) return true
  const [reason] = stderr.replace(/^\w+: /, '').split('\n')
  if (process.platform !== 'linux') {
    console.error(`Electron can't be downloaded (${reason}). Check the connection and try again.`)
    process.exit(1)
  }
  console.error(`Electron can't be downloaded (${reason}), so that an older one is used, from npm.`)
  return false
}

function nameMissingCompiler(failure) {
  if (!/^spawn g(cc|\+\+)$/.test(failure.syscall)) throw failure
  console.error('The older Electron takes a compiler. Install g++ and try again.')
  process.exit(1)
}

/** Some systems let no program make one that isn't installed for all. */
function canSandbox() {
  if (process.platform !== 'linux') return true
  return process.getuid() !== 0 && spawnSync('unshare', ['--user', '--map-root-user', 'true']).status === 0
}
