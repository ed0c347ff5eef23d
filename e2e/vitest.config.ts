import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { longestFirst } from '../scripts/longest-first.ts'
import { hasWine } from '../scripts/setup.mjs'

const LONGEST = ['meeting-losses', 'working-day', 'accessibility', 'installed', 'updates', 'linux-insertion']

/** Nearly each file starts the real program on a display of its own, so that few run at a time. */
export default defineConfig({
  resolve: {
    alias: { electron: join(import.meta.dirname, '../desktop-stand-in/electron.ts') },
  },
  test: {
    dir: import.meta.dirname,
    globalSetup: [join(import.meta.dirname, 'support/prepare.ts')],
    setupFiles: ['print-logs.ts', '../../scripts/patient-tests.ts'].map((name) =>
      join(import.meta.dirname, 'support', name),
    ),
    include: ['**/*.test.ts'],
    exclude: hasWine() ? [] : ['**/windows-*.test.ts'],
    maxWorkers: Math.ceil(availableParallelism() / 2),
    sequence: { sequencer: longestFirst(LONGEST) },
    // A busy machine isn't a fault: each wait has its own end.
    testTimeout: 900_000,
    hookTimeout: 900_000,
  },
})
