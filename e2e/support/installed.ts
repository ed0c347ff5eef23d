import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { extractAll } from '@electron/asar'
import { electronFolder, programFor, windowsElectronFolder } from '../../scripts/real-electron/places.ts'
import { writeProgram } from './stand-ins.ts'

const root = join(import.meta.dirname, '../..')

interface Publisher {
  updateFeed: string
  updateSigningKey: string
}

/** Packs the program as for a release, with `changes` to that configuration, and answers the folder of its resources. */
export function packProgram(folder: string, platform: 'linux' | 'win', changes = ''): string {
  const isForLinux = platform === 'linux'
  const configuration = join(folder, 'packing.mjs')
  writeFileSync(
    configuration,
    `import release from ${JSON.stringify(join(root, 'electron-builder.config.mjs'))}
export default {
  ...release,
  directories: { ...release.directories, output: ${JSON.stringify(join(folder, 'packed'))} },
  electronDist: ${JSON.stringify(isForLinux ? electronFolder : windowsElectronFolder)},
  ${changes}
}\n`,
  )
  execFileSync(
    process.execPath,
    [
      join(root, 'node_modules/electron-builder/cli.js'),
      ...[`--${platform}`, 'dir', '--publish', 'never', '--config', configuration],
    ],
    { cwd: programFor(isForLinux ? 'linux-x64' : 'win32-x64'), stdio: 'pipe' },
  )
  return join(folder, `packed/${platform}-unpacked/resources`)
}

/** Has another script start a packed program. */
function startWith(program: string, script: string): void {
  writeFileSync(join(program, 'start.js'), script)
  const descriptionFile = join(program, 'package.json')
  const description = JSON.parse(readFileSync(descriptionFile, 'utf8'))
  // The package shares its files with the build.
  rmSync(descriptionFile)
  writeFileSync(descriptionFile, JSON.stringify({ ...description, main: 'start.js' }))
}

/** Packs the program with its speech engine, and answers the file that starts it. */
export function installProgram(folder: string): string {
  const resources = packProgram(folder, 'linux')
  writeProgram(join(resources, 'sox/sox'), `exec ${root}/resources/sox/sox "$@"`)
  return join(resources, '../vyra-voice')
}

/**
 * Packs the program with the settings of its publisher. What updates it believes to be on Windows; what reads the
 * screen and what hears is that of a development run.
 */
export function installUpdatingProgram(folder: string, publisher: Publisher): string {
  // Components that the package needn't bring may just be being made for another test.
  const resources = packProgram(
    folder,
    'linux',
    'linux: { ...release.linux, extraResources: [] }, afterPack: undefined,',
  )
  const executable = join(resources, '../vyra-voice')
  publishWith(publisher, executable)
  writeFileSync(join(resources, 'app-update.yml'), 'updaterCacheDirName: vyra-voice-updater\n')
  writeFileSync(join(resources, '..', 'Uninstall vyra-voice.exe'), '')
  writeProgram(join(resources, 'sox/sox'), `exec ${root}/resources/sox/sox "$@"`)
  writeProgram(join(resources, 'ocr/ocr'), `exec ${root}/resources/ocr/ocr "$@"`)
  writeProgram(
    join(resources, 'sidecar/sidecar'),
    `exec ${root}/node_modules/node/bin/node ${root}/speech-engine/development.ts "$@"`,
  )
  startWith(
    join(resources, 'app'),
    `const { app } = require('electron')
Object.defineProperty(app, 'isPackaged', { get: () => !/getDevelopmentRecogniser/.test(new Error().stack) })
const { platform } = process
const updating = /electron-updater|createShellUpdater|canUpdateItself|probeInstall/
Object.defineProperty(process, 'platform', { get: () => (updating.test(new Error().stack) ? 'win32' : platform) })
require('./dist/main/start.cjs')
`,
  )
  return executable
}

/** Gives an installed program, which has none yet, the settings of a publisher. Its archive becomes a folder. */
export function publishWith(settings: Publisher, executable: string): void {
  const archive = join(executable, '../resources/app.asar')
  const program = join(executable, '../resources/app')
  if (existsSync(archive)) extractAll(archive, program)
  rmSync(archive, { force: true })
  const main = join(program, 'dist/main/index.cjs')
  let code = readFileSync(main, 'utf8')
  for (const [name, value] of Object.entries(settings)) {
    if (!code.includes(`${name}: ""`)) throw new Error(`The build has no setting "${name}"`)
    code = code.replace(`${name}: ""`, () => `${name}: ${JSON.stringify(value)}`)
  }
  writeFileSync(main, code)
}
