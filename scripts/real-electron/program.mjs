import { copyFileSync, cpSync, globSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { buildIfChanged } from '../build.mjs'
import { preparePackages } from './packages.mjs'
import { programFor } from './places.ts'
import { prepareSqlite } from './sqlite.mjs'

const project = join(import.meta.dirname, '../..')
const shims = join(import.meta.dirname, 'shims')
/** What the Electron of each system can run. */
const BUILT_FOR = { 'linux-x64': { node: 18, chromium: 114 }, 'win32-x64': { node: 16, chromium: 108 } }
/** What the program and its packer read beside the build. */
const BESIDE = [
  ...['resources', 'sidecar', 'speech-engine', 'build', 'node_modules', 'outside', 'package-lock.json'],
  ...['dist/components', 'dist/modules'],
]

/** Since Electron 32; before, a file names its path itself. */
const FILE_PATHS = `{
  const electron = require('electron')
  const webUtils = { getPathForFile: (file) => file.path }
  if (!electron.webUtils) Object.defineProperty(electron, 'webUtils', { value: webUtils })
}`

/**
 * Its brackets tell V8 that the function runs at once, and needn't be read a second time for that. In older ones they
 * do so only round a plain function.
 */
const MODULE_WRAPPER = /(=[\w$]+\(\()(?:([\w$]+)|\(([\w$,]*)\))=>\{/g

/** How the build writes that a package is loaded late. Older ones find none in an archive that way. */
const LATE_PACKAGE = /\bimport\(("[@\w][^"]*")\)/g

/**
 * Builds the program for an Electron that is older than the one that it is written for, without a change in its code,
 * and answers the folder to start. By default for the one of `prepareElectron`.
 */
export async function prepareProgram(system = 'linux-x64', program = programFor(system)) {
  const { node, chromium } = BUILT_FOR[system]
  const [packages, sqlite] = await Promise.all([preparePackages(), prepareSqlite(system)])
  const library = readFileSync(join(packages, 'node_modules/core-js-bundle/minified.js'), 'utf8')
  const forPages = `${library}\n${readFileSync(join(shims, 'abort-any.js'), 'utf8')}`
  const olderNode = node < 18 ? readFileSync(join(shims, 'node-16.cjs'), 'utf8') : ''
  const forMain = `${olderNode}\n${forPages}\n${readFileSync(join(shims, 'node-24.cjs'), 'utf8')}`

  mkdirSync(join(program, 'dist'), { recursive: true })
  for (const name of BESIDE) {
    rmSync(join(program, name), { force: true })
    symlinkSync(join(project, name), join(program, name))
  }
  // Before 28, Electron runs no modules.
  const { type: _, ...description } = JSON.parse(readFileSync(join(project, 'package.json'), 'utf8'))
  writeFileSync(join(program, 'package.json'), JSON.stringify({ ...description, main: 'dist/main/start.cjs' }))

  await buildIfChanged(join(program, 'dist'), {
    node: `node${node}`,
    chromium: `chrome${chromium}`,
    mainFormat: 'cjs',
    mainStart: `require('./newer-node.cjs')`,
    bridgeStart: FILE_PATHS,
    async finish(folder) {
      // Its packer follows no links to these.
      rmSync(join(program, 'src'), { recursive: true, force: true })
      cpSync(join(project, 'src/locales'), join(program, 'src/locales'), { recursive: true })
      for (const name of globSync('main/*.cjs', { cwd: folder })) {
        const script = join(folder, name)
        const code = readFileSync(script, 'utf8')
        writeFileSync(script, code.replace(LATE_PACKAGE, 'Promise.resolve().then(() => require($1))'))
      }
      copyFileSync(sqlite, join(folder, 'main/sqlite.node'))
      copyFileSync(join(shims, 'electron-45.cjs'), join(folder, 'main/electron-45.cjs'))
      writeFileSync(join(folder, 'main/newer-node.cjs'), forMain)
      writeFileSync(join(folder, 'main/start.cjs'), `require('./electron-45.cjs')\nrequire('./index.cjs')\n`)
      const pages = join(folder, 'renderer')
      writeFileSync(join(pages, 'newer-chromium.js'), forPages)
      for (const name of globSync('assets/*.js', { cwd: pages })) {
        const script = join(pages, name)
        writeFileSync(script, readFileSync(script, 'utf8').replace(MODULE_WRAPPER, '$1function($2$3){'))
      }
      for (const name of globSync('**/*.html', { cwd: pages })) {
        const page = join(pages, name)
        const script = relative(dirname(page), join(pages, 'newer-chromium.js'))
        writeFileSync(page, readFileSync(page, 'utf8').replace('<head>', `$&<script src="${script}"></script>`))
      }
    },
  })
  return program
}
