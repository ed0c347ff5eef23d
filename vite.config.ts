import { globSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const pages = fileURLToPath(new URL('./src/pages', import.meta.url))

/** The windows' pages: one for the main window and one for each popup. */
export default defineConfig({
  root: pages,
  base: './',
  plugins: [react()],
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      input: globSync(['index.html', 'popups/*/index.html'], { cwd: pages }).map((page) => `${pages}/${page}`),
    },
  },
})
