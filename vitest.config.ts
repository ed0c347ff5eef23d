import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { longestFirst } from './scripts/longest-first.ts'

export default defineConfig({
  resolve: {
    alias: { electron: fileURLToPath(new URL('./desktop-stand-in/electron.ts', import.meta.url)) },
  },
  test: {
    setupFiles: ['scripts/patient-tests.ts'],
    include: ['{src,desktop-stand-in,outside,speech-engine,scripts}/**/*.test.{ts,tsx}'],
    sequence: { sequencer: longestFirst(['many-copies', 'real-insertion', 'real-speech', 'rag-service']) },
    // Many tests start real processes: a busy machine must not fail them.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    silent: 'passed-only',
  },
})
