import { execFileSync } from 'node:child_process'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeProgram } from './stand-ins.ts'

const root = join(import.meta.dirname, '../..')

interface Publisher {
  updateFeed: string
  updateSigningKey: string
}

/**
 * Packs the program as for a release, with `changes` to that configuration, and answers the folder of its resources.
 * Electron's place in the package stays empty.
 */
export function packProgram(folder: string, platform: 'linux' | 'win', changes = ''): string {
  writeProgram(join(folder, 'shell', platform === 'win' ? 'electron.exe' : 'electron'), '')
  const configuration = join(folder, 'packing.mjs')
  writeFileSync(
    configuration,
    `import release from ${JSON.stringify(join(root, 'electron-builder.config.mjs'))}
export default {
  ...release,
  directories: { ...release.directories, output: ${JSON.stringify(join(folder, 'packed'))} },
  electronDist: ${JSON.stringify(join(folder, 'shell'))},
  asar: false,
  ${changes}
}\n`,
  )
  execFileSync(
    process.execPath,
    [
      join(root, 'node_modules/electron-builder/cli.js'),
      ...[`--${platform}`, 'dir', '--publish', 'never', '--config', configuration],
    ],
    { cwd: root, stdio: 'pipe' },
  )
  return join(folder, `packed/${platform}-unpacked/resources`)
}

/** Has another script start a packed program. */
export function startWith(program: string, script: string): void {
  writeFileSync(join(program, 'start.js'), script)
  const descriptionFile = join(program, 'package.json')
  const description = JSON.parse(readFileSync(descriptionFile, 'utf8'))
  // The package shares its files with the build.
  rmSync(descriptionFile)
  writeFileSync(descriptionFile, JSON.stringify({ ...description, main: 'start.js' }))
}

/**
 * Packs the program with `settings` of its publisher, and answers its folder. What updates it believes to be on
 * Windows; what reads the screen has the recogniser of a development run, and so has what hears, unless the package is
 * to bring its own.
 */
export function installProgram(folder: string, settings: Publisher, { bringsEngine = false } = {}): string {
  // Components that the package needn't bring may just be being made for another test.
  const withoutEngine = 'linux: { ...release.linux, extraResources: [] }, afterPack: undefined,'
  const resources = packProgram(folder, 'linux', bringsEngine ? '' : withoutEngine)
  const program = join(resources, 'app')

  publishWith(settings, program)
  writeFileSync(join(resources, 'app-update.yml'), 'updaterCacheDirName: vyra-voice-updater\n')
  writeFileSync(join(resources, '..', 'Uninstall vyra-voice.exe'), '')
  writeProgram(join(resources, 'sox/sox'), `exec ${root}/resources/sox/sox "$@"`)
  writeProgram(join(resources, 'ocr/ocr'), `exec ${root}/resources/ocr/ocr "$@"`)
  if (!bringsEngine) {
    writeProgram(
      join(resources, 'sidecar/sidecar'),
      `exec ${root}/node_modules/node/bin/node ${root}/speech-engine/development.ts "$@"`,
    )
  }
  startWith(
    program,
    `import { app } from 'electron'
Object.defineProperty(app, 'isPackaged', { get: () => !/getDevelopmentRecogniser/.test(new Error().stack) })
app.setPath('exe', ${JSON.stringify(join(folder, 'packed/linux-unpacked/vyra-voice'))})
process.resourcesPath = ${JSON.stringify(resources)}
const { platform } = process
const updating = /electron-updater|createShellUpdater|canUpdateItself|probeInstall/
Object.defineProperty(process, 'platform', { get: () => (updating.test(new Error().stack) ? 'win32' : platform) })
await import('./dist/main/index.js')
`,
  )
  return program
}

/** Gives an installed program, which has none yet, the settings of a publisher. */
export function publishWith(settings: Publisher, program: string): void {
  const main = join(program, 'dist/main/index.js')
  let code = readFileSync(main, 'utf8')
  for (const [name, value] of Object.entries(settings)) {
    if (!code.includes(`${name}: ""`)) throw new Error(`The build has no setting "${name}"`)
    code = code.replace(`${name}: ""`, () => `${name}: ${JSON.stringify(value)}`)
  }
  // The package shares its files with the build.
  rmSync(main)
  writeFileSync(main, code)
}
