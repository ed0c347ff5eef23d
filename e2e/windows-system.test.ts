import { expect, test } from 'vitest'
import { openDisplay } from './support/display.ts'
import { openWindowsMachine, windowsPath } from './support/windows/machine.ts'

/** Those that concern the system. */
const TESTS = ['system', 'settings', 'keys/accelerators', 'keys/chord', 'data/search-index', 'data/account']
/** Wine keeps a folder whose open file was deleted. */
const LEFT_OUT = ['**/logger.test.ts', '**/config-service.test.ts']

test('the unit tests that concern the system pass on Windows', async () => {
  await using open = new AsyncDisposableStack()
  const display = open.adopt(await openDisplay(), (display) => display.stop())
  const machine = open.adopt(await openWindowsMachine(display), (machine) => machine.stop())
  const values = ['run', '--root', windowsPath(machine.program), ...LEFT_OUT.flatMap((name) => ['--exclude', name])]
  const tests = machine.startScript('node_modules/vitest/vitest.mjs', [
    ...values,
    ...TESTS.map((name) => `src/main/${name}`),
  ])
  expect(await tests.ended, tests.output()).toBe(0)
  expect(tests.output()).toMatch(/Tests .*\d+ passed/)
})
