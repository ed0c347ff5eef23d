import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { RUNTIME_FEED_URL } from '../src/shared/updates/update-feed.ts'
import { buildIfChanged } from './build.mjs'
import { writeRuntimeFeed } from './components/runtime-feed.mjs'
import { buildWhisper, makeComponents, thisSystem } from './make-components.mjs'
import { endWith, root } from './setup.mjs'

const options = process.argv.slice(2)
const system = options.some((option) => /^(--win(dows)?|-w)$/.test(option)) ? 'win32-x64' : thisSystem

await buildIfChanged()
buildWhisper(system)
makeComponents(system)
if (RUNTIME_FEED_URL) await writeRuntimeFeed(system, RUNTIME_FEED_URL)
const packer = join(root, 'node_modules/electron-builder/cli.js')
const values = ['--publish', 'never', '--config', 'electron-builder.config.mjs', ...options]
endWith(spawn(process.execPath, [packer, ...values], { cwd: root, stdio: 'inherit' }))
