import { delimiter, join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { longestFirst } from './scripts/longest-first.ts'

/** Comes with the packages, for systems that have none. */
const ffmpeg = join(import.meta.dirname, 'node_modules/@ffmpeg-installer', `${process.platform}-${process.arch}`)

export default defineConfig({
  resolve: {
    alias: { electron: join(import.meta.dirname, 'desktop-stand-in/electron.ts') },
  },
  test: {
    env: { PATH: [process.env.PATH, ffmpeg].join(delimiter) },
    setupFiles: ['scripts/patient-tests.ts'],
    include: ['{src,desktop-stand-in,outside,speech-engine,scripts}/**/*.test.{ts,tsx}'],
    sequence: { sequencer: longestFirst(['many-copies', 'real-speech', 'rag-service']) },
    // Many tests start real processes: a busy machine must not fail them.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    silent: 'passed-only',
  },
})
