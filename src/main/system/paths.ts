import { existsSync } from 'node:fs'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import { app } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { loopbackUrl } from '../../shared/loopback.ts'

const isWindows = process.platform === 'win32'
const EXE_SUFFIX = isWindows ? '.exe' : ''

const ROOT_MARKERS = [join('sidecar', 'main.py'), join('resources', 'sox'), 'electron-builder.config.mjs']
const ANCESTORS_SEARCHED = 4

/** How to start the local speech engine. `args` come before any that the launcher adds. */
export interface SidecarLaunch {
  command: string
  args: string[]
  source: 'bundled' | 'venv' | 'python' | 'provisioned'
}

let appRoot: string | undefined
let soxPath: string | undefined

/**
 * The development tree's root. There the shell reports the build output as the application's path,
 * so the root is recognised by what lies in it.
 */
export function getAppRoot(): string {
  appRoot ??=
    [app.getAppPath(), process.cwd(), import.meta.dirname].flatMap(withAncestors).find(holdsMarker) ?? app.getAppPath()
  return appRoot
}

/** The bare name "sox" means: no copy of our own, ask the search path. */
export function getSoxPath(): string {
  soxPath ??= ifPresent(resource('sox', `sox${EXE_SUFFIX}`)) ?? 'sox'
  return soxPath
}

/** Never judges a downloaded engine: the runtime provisioner alone knows whether that is complete and current. */
export function getSidecarCommand(): SidecarLaunch {
  if (app.isPackaged) {
    const command = ifPresent(resource('sidecar', `sidecar${EXE_SUFFIX}`))
    if (command) return { command, args: [], source: 'bundled' }
    throw new VyraError(
      ErrorCode.STTEngineNotInstalled,
      '로컬 음성 엔진이 아직 설치되지 않았습니다. 설정 > STT에서 "엔진 다운로드"를 실행하세요.',
    )
  }
  const script = join(getAppRoot(), 'sidecar', 'main.py')
  if (!existsSync(script)) {
    throw new VyraError(ErrorCode.STTSidecarSpawnFailed, `STT 사이드카 소스를 찾을 수 없습니다: ${script}`)
  }
  const interpreter = isWindows ? ['Scripts', 'pythonw.exe'] : ['bin', 'python3']
  const ownPython = ifPresent(join(getAppRoot(), 'sidecar', '.venv', ...interpreter))
  if (ownPython) return { command: ownPython, args: [script], source: 'venv' }
  return launchOnOwnNode() ?? { command: isWindows ? 'pythonw' : 'python3', args: [script], source: 'python' }
}

/**
 * The script does no more than this, and a machine's Python may be missing, or, as on macOS, only an
 * offer to install one.
 */
function launchOnOwnNode(): SidecarLaunch | undefined {
  const own = ifPresent(join(getAppRoot(), 'node_modules', 'node', 'bin', `node${EXE_SUFFIX}`))
  // Not every system gets one with the dependencies, as Windows on ARM. `npm start` then insists on a new enough one.
  const command = own ?? process.env.npm_node_execpath
  const engine = ifPresent(join(getAppRoot(), 'speech-engine', 'development.ts'))
  return command && engine ? { command, args: [engine], source: 'venv' } : undefined
}

export function isOnSearchPath(program: string): boolean {
  return findOnSearchPath(program) !== undefined
}

/** Looked for here: Windows' own search answers in a code page that garbles the names of many users' folders. */
export function findOnSearchPath(program: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute)
  return folders.map((folder) => join(folder, program + EXE_SUFFIX)).find(existsSync)
}

/** The bare name "ffmpeg" means: no copy of our own, download one or ask the search path. */
export function getFfmpegPath(): string {
  return getCarriedFfmpeg() ?? ifPresent(getProvisionedExecutable('ffmpeg')) ?? findHomebrewFfmpeg() ?? 'ffmpeg'
}

function getCarriedFfmpeg(): string | undefined {
  const program = `ffmpeg${EXE_SUFFIX}`
  if (app.isPackaged) return ifPresent(resource('ffmpeg', program))
  const packages = join(getAppRoot(), 'node_modules', '@ffmpeg-installer')
  return ifPresent(join(packages, `${process.platform}-${process.arch}`, program))
}

/** Programs that a Mac's Finder starts don't have its folder on their search path. */
function findHomebrewFfmpeg(): string | undefined {
  return process.platform === 'darwin' ? ifPresent('/opt/homebrew/bin/ffmpeg') : undefined
}

/** Whether a component came with the program, so that nothing has to be installed. */
export function isCarried(component: 'sidecar' | 'ffmpeg'): boolean {
  if (component === 'ffmpeg') return getCarriedFfmpeg() !== undefined
  return !app.isPackaged || existsSync(resource('sidecar', `sidecar${EXE_SUFFIX}`))
}

export function getBundledOllamaPath(): string | undefined {
  return ifPresent(resource('ollama', `ollama${EXE_SUFFIX}`))
}

/** Where the runtime provisioner puts a downloaded component's program. */
function getProvisionedExecutable(component: 'sidecar' | 'ffmpeg'): string {
  return join(app.getPath('userData'), 'runtime', component, `${component}${EXE_SUFFIX}`)
}

/** Reads text from pictures where the operating system brings nothing for it. Never a part of an installed program. */
export function getDevelopmentRecogniserPath(): string | undefined {
  return app.isPackaged ? undefined : ifPresent(resource('ocr', 'ocr'))
}

export function getSoundPath(fileName: string): string {
  return resource('sounds', fileName)
}

/** Tells a PDF's reader which letters the fonts mean that East Asian files only name. */
export function getCharacterMapsFolder(): string {
  return resource('cmaps')
}

/** Spelling dictionaries stay as their authors made them, beside their licences. */
export function getDictionaryFolder(language: string): string {
  return app.isPackaged
    ? join(process.resourcesPath, 'dictionaries', language)
    : join(getAppRoot(), 'node_modules', `dictionary-${language}`)
}

export function getWhisperModelsDir(): string {
  return join(app.getPath('userData'), 'whisper-models')
}

export function getAppIconPath(file = isWindows ? 'icon.ico' : 'icon.png'): string | undefined {
  return ifPresent(app.isPackaged ? resource('icons', file) : join(getAppRoot(), 'build', file))
}

export function getSidecarBaseUrl(port: number): string {
  return loopbackUrl(port)
}

function resource(...segments: string[]): string {
  return app.isPackaged ? join(process.resourcesPath, ...segments) : join(getAppRoot(), 'resources', ...segments)
}

function ifPresent(path: string): string | undefined {
  return existsSync(path) ? path : undefined
}

function withAncestors(folder: string): string[] {
  const folders = [folder]
  for (let level = 0; level < ANCESTORS_SEARCHED; level++) {
    const parent = dirname(folder)
    if (parent === folder) break
    folders.push(parent)
    folder = parent
  }
  return folders
}

function holdsMarker(folder: string): boolean {
  return ROOT_MARKERS.some((marker) => existsSync(join(folder, marker)))
}
