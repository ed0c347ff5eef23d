import { createHash } from 'node:crypto'
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { builtinModules } from 'node:module'
import { basename, join } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')
const outside = [...builtinModules, /^node:/, 'electron']
const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
const installed = ['electron', ...Object.keys({ ...dependencies, ...optionalDependencies })]
const common = { configFile: false, root, logLevel: 'warn' }

/** The main process, and beside it the script of each thread and process that it starts. */
async function buildMain(folder) {
  await buildScript(folder, 'index.ts', 'index')
  // From inside its archive Electron is sure to run threads and plain processes only in this format.
  await buildScript(folder, 'knowledge/extraction-thread.ts', 'extraction-thread', 'cjs')
  await buildScript(folder, 'audio/microphone-recorder.ts', 'microphone-recorder', 'cjs')
  await buildScript(folder, 'correction/typo-rules-thread.ts', 'typo-rules-thread', 'cjs')
  await buildScript(folder, 'system/win32-paste-thread.ts', 'win32-paste-thread', 'cjs')
  await buildScript(folder, 'system/x11-release-thread.ts', 'x11-release-thread', 'cjs')
}

function buildScript(folder, source, name, format = 'esm') {
  return build({
    ...common,
    // Only what the installer brings along stays outside. Loaded file by file drizzle-orm alone would cost seconds and
    // 100 MB: each of its files has the whole package description read again.
    ssr: { noExternal: true, external: installed },
    build: {
      ssr: true,
      outDir: join(folder, 'main'),
      emptyOutDir: name === 'index',
      target: 'node24',
      license: { fileName: `.vite/${name}-license.md` },
      rolldownOptions: {
        input: join(root, 'src/main', source),
        output: { format, entryFileNames: `${name}.${format === 'cjs' ? 'cjs' : 'js'}`, codeSplitting: false },
      },
    },
  })
}

/** A bridge script is one file: windows load nothing beside it. */
async function buildBridges(folder) {
  for (const script of globSync('src/bridge/{main-window,popup}.ts', { cwd: root })) {
    await build({
      ...common,
      build: {
        outDir: join(folder, 'bridge'),
        emptyOutDir: false,
        minify: false,
        lib: { entry: join(root, script), formats: ['cjs'], fileName: () => `${basename(script, '.ts')}.cjs` },
        rolldownOptions: { external: outside },
      },
    })
  }
}

function buildPages(folder) {
  return build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: join(folder, 'renderer') },
  })
}

export async function buildInto(folder) {
  const started = performance.now()
  await Promise.all([buildMain(folder), buildBridges(folder), buildPages(folder)])
  console.error(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)
}

function fingerprintOfSources() {
  const hash = createHash('sha256')
  const sources = globSync(['src/**/*.*', 'scripts/build.mjs', 'vite.config.ts', 'package-lock.json'], { cwd: root })
  for (const path of sources.sort()) {
    if (!/\.test\.tsx?$/.test(path)) hash.update(path).update(readFileSync(join(root, path)))
  }
  return hash.digest('hex')
}

/** A program that is already running reads its pages when it needs them, so that they are only replaced when they must be. */
export async function buildIfChanged() {
  const folder = join(root, 'dist')
  const stamp = join(folder, 'sources.sha256')
  const fingerprint = fingerprintOfSources()
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return
  rmSync(stamp, { force: true })
  await buildInto(folder)
  mkdirSync(folder, { recursive: true })
  writeFileSync(stamp, fingerprint)
}

if (import.meta.main) {
  await buildIfChanged().catch((failure) => {
    console.error(failure.message)
    process.exit(1)
  })
}
