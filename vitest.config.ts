import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: {
    alias: { electron: fileURLToPath(new URL('./desktop-stand-in/electron.ts', import.meta.url)) },
  },
  test: {
    include: ['{src,desktop-stand-in,outside,scripts}/**/*.test.{ts,tsx}'],
  },
})
