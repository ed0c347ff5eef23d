import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { buildIfChanged } from './build.mjs'
import { buildWhisperInBackground } from './build-whisper.mjs'
import { endWith, root } from './setup.mjs'

const given = process.argv.slice(2)
const values = given.filter((value) => value !== '--electron')

const hasElectron = existsSync(join(root, 'node_modules/electron/path.txt'))
const usesElectron = given.includes('--electron') || process.platform !== 'linux' || hasElectron

await buildIfChanged()

const environment = {
  NODE_ENV: 'production',
  // Compiled code is kept for the next start, that of the speech engine as well.
  NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
  ...process.env,
}
// Editors set it for their own terminals; with it Electron would be a mere Node.
delete environment.ELECTRON_RUN_AS_NODE

if (usesElectron) {
  const electron = findElectron()
  const forRoot = process.platform === 'linux' && process.getuid() === 0 ? ['--no-sandbox'] : []
  endWith(spawn(electron, [...forRoot, root, ...values], { stdio: 'inherit', env: environment }))
} else {
  const standIn = join(root, 'desktop-stand-in/run.ts')
  endWith(spawn(process.execPath, [standIn, root, ...values], { stdio: 'inherit', env: environment }))
}
buildWhisperInBackground()

/** Downloads the binary if it isn't there yet. */
function findElectron() {
  try {
    return createRequire(import.meta.url)('electron')
  } catch (failure) {
    console.error(failure.message)
    console.error('Electron could not be downloaded. Check the connection and try again.')
    process.exit(1)
  }
}
