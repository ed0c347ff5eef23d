import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { longestFirst } from '../scripts/longest-first.ts'

const LONGEST = ['meeting-losses', 'working-day', 'accessibility', 'installed', 'updates', 'windows-insertion']

/** Each file starts the real program on a display of its own, so that few run at a time. */
export default defineConfig({
  test: {
    dir: import.meta.dirname,
    globalSetup: [join(import.meta.dirname, 'support/prepare.ts')],
    setupFiles: [join(import.meta.dirname, 'support/print-logs.ts')],
    include: ['**/*.test.ts'],
    maxWorkers: Math.ceil(availableParallelism() / 2),
    sequence: { sequencer: longestFirst(LONGEST) },
    // A busy machine isn't a fault: each wait has its own end.
    testTimeout: 900_000,
    hookTimeout: 900_000,
  },
})
