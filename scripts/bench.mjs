import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { node, prepareDependencies, prepareSystem, root } from './setup.mjs'

/** `npm run bench`, or `npm run bench -- idle` for bench/idle.bench.ts alone. Prints a line for each figure. */
const wanted = process.argv.slice(2)

prepareDependencies()
prepareSystem('test')
const run = (values, stdio) =>
  spawnSync(node(), values, { cwd: root, stdio: ['ignore', stdio, stdio], encoding: 'utf8', maxBuffer: 2 ** 28 })
for (const script of ['build-whisper.mjs', 'real-electron/prepare.mjs']) run([join('scripts', script)], 'inherit')

const files = readdirSync(join(root, 'bench'))
  .filter((file) => file.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((name) => file.includes(name))))
  .sort()
for (const file of files) {
  const { status, stdout, stderr } = run(['--import', './desktop-stand-in/register.ts', join('bench', file)], 'pipe')
  // The measured code logs as it always does.
  process.stdout.write(stdout.replace(/^\[[\d:.]+\] \[\w+\] .*\n/gm, ''))
  if (status === 0) continue
  console.error(`${stderr}\n${file} failed`)
  process.exitCode = 1
}
