import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { node, prepareDependencies, prepareSystem, root } from './setup.mjs'

/** `npm run bench`, or `npm run bench -- keys` for bench/keys.bench.ts alone. */
const wanted = process.argv.slice(2)

prepareDependencies()
prepareSystem('test')
// What is measured of the whole program is measured on a real Electron, if one can be had.
spawnSync(node(), [join(root, 'scripts/real-electron/prepare.mjs')], { stdio: 'inherit' })

const files = readdirSync(join(root, 'bench')).filter(
  (file) => file.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((name) => file.includes(name))),
)
let failed = files.length === 0
for (const file of files) {
  console.log(`\n${file.replace('.bench.ts', '')}`)
  const values = ['--import', './desktop-stand-in/register.ts', `bench/${file}`]
  const { status, stdout, stderr } = spawnSync(node(), values, {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    maxBuffer: 2 ** 28,
  })
  // The measured code logs as it always does.
  console.log(stdout.replace(/^\[[\d:.]+\] \[\w+\] .*\n/gm, '').trim())
  if (status !== 0) {
    console.error(`${stderr}\n${file} failed`)
    failed = true
  }
}
process.exit(failed ? 1 : 0)
