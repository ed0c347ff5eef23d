import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { node, prepareSystem, root } from './setup.mjs'

/** `npm test -- dictation`: the tests with such a name in their path. Only end-to-end tests need system packages. */
const names = process.argv.slice(2)
const isWanted = (file) => names.some((name) => file.includes(name))
const tests = globSync('{src,desktop-stand-in,outside,speech-engine,scripts,e2e}/**/*.test.{ts,tsx}', { cwd: root })
const wanted = tests.map((file) => file.replaceAll('\\', '/')).filter(isWanted)

function run(files, ...values) {
  if (files.length === 0) return
  const vitest = join(root, 'node_modules/vitest/vitest.mjs')
  const { status } = spawnSync(node(), [vitest, 'run', ...values, ...files], { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exitCode = 1
}

if (wanted.length === 0) {
  console.error(`No test has ${names.join(' or ')} in its path`)
  process.exitCode = 1
}
run(wanted.filter((file) => !file.startsWith('e2e/')))
const endToEnd = wanted.filter((file) => file.startsWith('e2e/'))
if (endToEnd.length > 0) prepareSystem('test')
run(endToEnd, '--config', 'e2e/vitest.config.ts')
