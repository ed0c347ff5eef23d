import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join, relative } from 'node:path'
import { hasWine, root } from './setup.mjs'

/** All that must hold, side by side where it doesn't disturb: `npm test`, and in CI. */
const folder = mkdtempSync(join(tmpdir(), 'vyra-check-'))
const environment = {
  ...process.env,
  NO_COLOR: '1',
  PATH: [join(root, 'node_modules/node/bin'), join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter),
}

const total = { passed: 0, failed: 0, skipped: 0 }
const failures = []
/** What a busy machine can spoil gets a second try by itself. The last lines name it, as it may be a rare fault. */
const MAY_BE_REPEATED = 3
const repeated = []

function run(command) {
  const startedAt = performance.now()
  return new Promise((resolve) => {
    let output = ''
    const child = spawn(command, { cwd: root, env: environment, shell: true, stdio: ['ignore', 'pipe', 'pipe'] })
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
    child.on('error', (failure) => resolve({ isRight: false, output: failure.message, seconds: 0 }))
    child.on('close', (code) =>
      resolve({ isRight: code === 0, output: output.trim(), seconds: (performance.now() - startedAt) / 1000 }),
    )
  })
}

function tell(name, { isRight, output, seconds }, summary = '') {
  console.log(`${isRight ? '✓' : '✗'} ${name}${summary}  (${seconds.toFixed(1)} s)`)
  if (!isRight) {
    console.log(`${output}\n`)
    failures.push(name)
  }
  return isRight
}

async function check(name, command) {
  const outcome = await run(command)
  total[outcome.isRight ? 'passed' : 'failed']++
  return tell(name, outcome)
}

/** Counts the tests from Vitest's own report: a run that ended without one has failed. */
async function runTests(name, values) {
  const report = join(folder, `${name.replaceAll(' ', '-')}.json`)
  const outcome = await run(`vitest run --reporter=minimal --reporter=json --outputFile.json=${report} ${values}`)
  try {
    return { ...outcome, ...JSON.parse(readFileSync(report, 'utf8')) }
  } catch {
    return { ...outcome, isRight: false, testResults: [] }
  }
}

async function test(name, values) {
  const first = await runTests(name, values)
  const failed = first.testResults.filter(({ status }) => status === 'failed').map((file) => file.name)
  let { numPassedTests: passed = 0, numFailedTests: wrong = 0, numPendingTests = 0, numTodoTests = 0 } = first
  total.skipped += numPendingTests + numTodoTests
  let isRight = first.isRight && wrong === 0
  if (failed.length > 0 && failed.length <= MAY_BE_REPEATED) {
    const second = await runTests(`${name} again`, `${values} ${failed.map((file) => `'${file}'`).join(' ')}`)
    if (second.isRight && second.numFailedTests === 0) {
      console.log(`${first.output}\n`)
      repeated.push(...failed.map((file) => relative(root, file)))
      passed += wrong
      wrong = 0
      isRight = true
    }
  }
  total.passed += passed
  // A file that can't even be loaded has no tests to count, and yet fails the run.
  total.failed += wrong || (isRight ? 0 : 1)
  return tell(name, { ...first, isRight }, `: ${passed} passed, ${wrong} failed`)
}

const realms = ['src/shared', 'src/main', 'src/bridge', 'src/pages', '.']
const types = async () => {
  for (const realm of realms) await check(`types of ${realm === '.' ? 'tests and tools' : realm}`, `tsc -p ${realm}`)
}

const startedAt = performance.now()
const [isBuilt, hasElectron] = await Promise.all([
  check('build', 'node scripts/build.mjs'),
  check('a real Electron to try it on', 'node scripts/real-electron/prepare.mjs'),
  check('build of Whisper', 'node scripts/build-whisper.mjs'),
  types(),
  check('lint and format', 'biome ci --colors=off --diagnostic-level=error .'),
  check('catalogues', 'node scripts/check-locales.mjs'),
  check('folders', 'node scripts/check-folders.mjs'),
  check('exports', 'node scripts/check-exports.mjs'),
  hasWine() && check('a Windows to try it on', 'node e2e/support/windows/tools.ts'),
])
// Many of them keep to the clock, so that nothing else may run beside them.
await test('unit tests', '')
if (isBuilt && hasElectron) await test('end-to-end tests', '--config e2e/vitest.config.ts')
else failures.push('end-to-end tests (there is nothing to try)')
rmSync(folder, { recursive: true, force: true })

console.log(`\nAll of it took ${((performance.now() - startedAt) / 1000).toFixed(0)} s`)
if (failures.length > 0) console.log(`Failed: ${failures.join(', ')}`)
if (repeated.length > 0) console.log(`Failed at first, and passed when tried again: ${repeated.join(', ')}`)
const skipped = total.skipped > 0 ? `, ${total.skipped} skipped` : ''
console.log(`${total.passed} passed, ${total.failed} failed${skipped}`)
process.exit(total.failed > 0 || failures.length > 0 ? 1 : 0)
