import { defineConfig } from 'vitest/config'

/** Each file starts the real program on a display of its own, so that few run at a time. */
export default defineConfig({
  test: {
    dir: import.meta.dirname,
    include: ['**/*.test.ts'],
    maxWorkers: 3,
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
