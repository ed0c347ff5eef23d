import { globSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

const pages = fileURLToPath(new URL('./src/pages', import.meta.url))

/** The windows' pages: one for the main window and one for each popup. */
export default defineConfig({
  root: pages,
  base: './',
  plugins: [react(), libraryStyles()],
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    license: true,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      input: globSync(['index.html', 'popups/*/index.html'], { cwd: pages }).map((page) => `${pages}/${page}`),
    },
  },
})

/** All styles of the component library are three times those of the parts that are used. */
function libraryStyles(): Plugin {
  const listed = readFileSync(`${pages}/ui/library-parts.css`, 'utf8')
  return {
    name: 'library-styles',
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) {
        for (const [id, { renderedLength }] of Object.entries(file.type === 'chunk' ? file.modules : {})) {
          const part = /@mantine\/core\/.*\/(\w+)\.module\.css\.mjs$/.exec(id)?.[1]
          if (!part || renderedLength === 0 || listed.includes(`/${part}.layer.css`)) continue
          this.error(`The styles of ${part} are missing in src/pages/ui/library-parts.css`)
        }
      }
    },
  }
}
