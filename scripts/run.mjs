import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { buildIfChanged } from './build.mjs'
import { buildWhisperInBackground } from './build-whisper.mjs'
import { endWith, hasElectron, root } from './setup.mjs'

const values = process.argv.slice(2)

await buildIfChanged()

const environment = {
  NODE_ENV: 'production',
  // Compiled code is kept for the next start, that of the speech engine as well.
  NODE_COMPILE_CACHE: join(root, 'node_modules/.cache/compiled'),
  ...process.env,
}
// Editors set it for their own terminals; with it Electron would be a mere Node.
delete environment.ELECTRON_RUN_AS_NODE

if (hasElectron()) {
  const switches = process.platform === 'linux' && process.getuid() === 0 ? ['--no-sandbox'] : []
  const electron = createRequire(import.meta.url)('electron')
  endWith(spawn(electron, [...switches, root, ...values], { stdio: 'inherit', env: environment }))
} else {
  const standIn = join(root, 'desktop-stand-in/run.ts')
  endWith(spawn(process.execPath, [standIn, root, ...values], { stdio: 'inherit', env: environment }))
}
buildWhisperInBackground()
