import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** Once before the first test. */
export default function prepare(): void {
  for (const script of ['build.mjs', 'real-electron/prepare.mjs']) {
    execFileSync(process.execPath, [join(import.meta.dirname, '../../scripts', script)], { stdio: 'inherit' })
  }
}
