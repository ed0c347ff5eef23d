import { createHash } from 'node:crypto'
import { existsSync, globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { builtinModules } from 'node:module'
import { basename, join } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')
const builtin = [...builtinModules, /^node:/, 'electron']

/** Everything of the main process and its bridges that Node can't take from the installed packages. */
function buildScripts(input, outDir, options) {
  return build({
    configFile: false,
    root,
    logLevel: 'warn',
    build: {
      ssr: true,
      outDir,
      emptyOutDir: true,
      minify: false,
      target: 'node24',
      rolldownOptions: { input, ...options },
    },
  })
}

const bundles = {
  main: () =>
    buildScripts(join(root, 'src/main/index.ts'), join(root, 'dist/main'), {
      output: { format: 'esm', entryFileNames: 'index.js', codeSplitting: false },
    }),
  bridge: async () => {
    for (const script of globSync('src/bridge/{main-window,popup}.ts', { cwd: root })) {
      await build({
        configFile: false,
        root,
        logLevel: 'warn',
        build: {
          outDir: join(root, 'dist/bridge'),
          emptyOutDir: false,
          minify: false,
          lib: { entry: join(root, script), formats: ['cjs'], fileName: () => `${basename(script, '.ts')}.cjs` },
          rolldownOptions: { external: builtin },
        },
      })
    }
  },
  pages: () => build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' }),
}

async function buildAll() {
  const started = performance.now()
  await Promise.all(Object.values(bundles).map((bundle) => bundle()))
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)
}

/** A program that is already running lazily reads its pages, so that they are only replaced when they must be. */
export async function buildIfChanged() {
  const state = createHash('sha256')
  const sources = globSync(['src/**/*.*', 'scripts/build.mjs', 'vite.config.ts', 'package-lock.json'], { cwd: root })
  for (const path of sources.sort()) {
    if (!/\.test\.tsx?$/.test(path)) state.update(path).update(readFileSync(join(root, path)))
  }
  const fingerprint = state.digest('hex')
  const stamp = join(root, 'dist/sources.sha256')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return
  rmSync(stamp, { force: true })
  await buildAll()
  writeFileSync(stamp, fingerprint)
}

if (import.meta.main) {
  await buildIfChanged().catch((failure) => {
    console.error(failure.message)
    process.exit(1)
  })
}
