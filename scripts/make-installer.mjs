import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { buildIfChanged } from './build.mjs'
import { endWith, root } from './setup.mjs'

await buildIfChanged()
const packer = join(root, 'node_modules/electron-builder/cli.js')
const options = ['--publish', 'never', '--config', 'electron-builder.config.mjs', ...process.argv.slice(2)]
endWith(spawn(process.execPath, [packer, ...options], { cwd: root, stdio: 'inherit' }))
