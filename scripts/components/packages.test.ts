import { execFileSync } from 'node:child_process'
import { globSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'vyra-packages-'))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function copy(names: string[], system: string): string[] {
  const script = `import { copyPackages } from ${JSON.stringify(join(import.meta.dirname, 'packages.mjs'))}
copyPackages(${JSON.stringify(names)}, ${JSON.stringify(folder)}, '${system}')`
  execFileSync(process.execPath, ['--input-type=module', '-e', script], { stdio: 'pipe' })
  return globSync('**/*.node', { cwd: folder }).sort()
}

test.each([
  ['win32-x64', 'win32-x64.node', 'windows/amd64'],
  ['darwin-arm64', 'darwin-arm64.node', 'mac/arm64'],
  ['linux-x64', 'linux-x64.node', 'linux/x86_64'],
])('a package for %s gets the native parts that run there', (system, database, recorder) => {
  expect(copy(['better-sqlite3', '@picovoice/pvrecorder-node'], system)).toEqual([
    `@picovoice/pvrecorder-node/lib/${recorder}/pv_recorder.node`,
    `better-sqlite3/prebuilds/${database}`,
  ])
})

test('a package whose file for a system is another system’s is refused by its name', () => {
  // The file is there, and holds a program for other processors.
  expect(() => copy(['better-sqlite3', 'uiohook-napi'], 'linux-arm64')).toThrow(
    'No native part for linux-arm64 in: uiohook-napi',
  )
})
