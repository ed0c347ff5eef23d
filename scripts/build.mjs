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

/** What it is built for. An older Electron than the program is written for (real-electron) has others. */
const OWN_ELECTRON = {
  node: 'node24',
  chromium: 'chrome140',
  mainFormat: 'esm',
  /** Code that runs first in each script of the main process, and in each bridge. */
  mainStart: '',
  bridgeStart: '',
  /** Its last step. */
  finish: async (_folder) => {},
}

/** The main process, and beside it the script of each thread and process that it starts. */
async function buildMain(folder, shell) {
  await buildScript(folder, shell, 'index.ts', 'index', shell.mainFormat)
  // From inside its archive Electron is sure to run threads and plain processes only in this format.
  await buildScript(folder, shell, 'knowledge/extraction-thread.ts', 'extraction-thread', 'cjs')
  await buildScript(folder, shell, 'audio/microphone-recorder.ts', 'microphone-recorder', 'cjs')
  await buildScript(folder, shell, 'system/desktop-input-process.ts', 'desktop-input-process', 'cjs')
  await buildScript(folder, shell, 'correction/typo-rules-thread.ts', 'typo-rules-thread', 'cjs')
  await buildScript(folder, shell, 'system/win32/paste-thread.ts', 'paste-thread', 'cjs')
  await buildScript(folder, shell, 'system/x11/release-thread.ts', 'release-thread', 'cjs')
}

function buildScript(folder, { node, mainStart }, source, name, format) {
  return build({
    ...common,
    // Only what the installer brings along stays outside. Loaded file by file drizzle-orm alone would cost seconds and
    // 100 MB: each of its files has the whole package description read again.
    ssr: { noExternal: true, external: installed },
    build: {
      ssr: true,
      outDir: join(folder, 'main'),
      emptyOutDir: name === 'index',
      target: node,
      license: { fileName: `.vite/${name}-license.md` },
      rolldownOptions: {
        input: join(root, 'src/main', source),
        output: {
          format,
          entryFileNames: `${name}.${format === 'cjs' ? 'cjs' : 'js'}`,
          chunkFileNames: `[name].${format === 'cjs' ? 'cjs' : 'js'}`,
          // The window opens before the services are loaded.
          codeSplitting: name === 'index',
          banner: mainStart,
        },
      },
    },
  })
}

/** A bridge script is one file: windows load nothing beside it. */
async function buildBridges(folder, { chromium, bridgeStart }) {
  for (const script of globSync('src/bridge/{main-window,popup}.ts', { cwd: root })) {
    await build({
      ...common,
      build: {
        outDir: join(folder, 'bridge'),
        emptyOutDir: false,
        minify: false,
        target: chromium,
        lib: { entry: join(root, script), formats: ['cjs'], fileName: () => `${basename(script, '.ts')}.cjs` },
        rolldownOptions: { external: outside, output: { banner: bridgeStart } },
      },
    })
  }
}

function buildPages(folder, { chromium }) {
  return build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: join(folder, 'renderer'), target: chromium },
  })
}

export async function buildInto(folder, shell = OWN_ELECTRON) {
  const started = performance.now()
  // A test runner has its own value here, and with any other React comes with its slow checks.
  process.env.NODE_ENV = 'production'
  await Promise.all([buildMain(folder, shell), buildBridges(folder, shell), buildPages(folder, shell)])
  await shell.finish(folder)
  console.error(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)
}

function fingerprintOfSources() {
  const hash = createHash('sha256')
  const sources = globSync(
    ['src/**/*.*', 'scripts/build.mjs', 'scripts/real-electron/**/*.*', 'vite.config.ts', 'package-lock.json'],
    { cwd: root },
  )
  for (const path of sources.sort()) {
    if (!/\.test\.tsx?$/.test(path)) hash.update(path).update(readFileSync(join(root, path)))
  }
  return hash.digest('hex')
}

/** A program that is already running reads its pages when it needs them, so that they are only replaced when they must be. */
export async function buildIfChanged(folder = join(root, 'dist'), shell = OWN_ELECTRON) {
  const stamp = join(folder, 'sources.sha256')
  const fingerprint = fingerprintOfSources()
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint) return
  rmSync(stamp, { force: true })
  await buildInto(folder, shell)
  mkdirSync(folder, { recursive: true })
  writeFileSync(stamp, fingerprint)
}

if (import.meta.main) {
  await buildIfChanged().catch((failure) => {
    console.error(failure.message)
    process.exit(1)
  })
}
