import { execFile, type SpawnOptions, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import { getBundledOllamaPath } from '../system/paths.ts'

const WINDOWS_LOCATIONS = [
  ['LOCALAPPDATA', 'Programs\\Ollama\\ollama.exe'],
  ['LOCALAPPDATA', 'Ollama\\ollama.exe'],
  ['LOCALAPPDATA', 'Programs\\Ollama\\ollama app.exe'],
  ['ProgramFiles', 'Ollama\\ollama.exe'],
  ['ProgramFiles(x86)', 'Ollama\\ollama.exe'],
  ['USERPROFILE', 'AppData\\Local\\Programs\\Ollama\\ollama.exe'],
  ['USERPROFILE', 'AppData\\Local\\Ollama\\ollama.exe'],
] as const

const MAC_LOCATIONS = [
  '/Applications/Ollama.app/Contents/Resources/ollama',
  '/usr/local/bin/ollama',
  '/opt/homebrew/bin/ollama',
]
const OTHER_LOCATIONS = ['/usr/local/bin/ollama', '/usr/bin/ollama', '/opt/ollama/bin/ollama']

export async function findOllamaProgram(): Promise<string | null> {
  const bundled = getBundledOllamaPath()
  if (bundled) return bundled
  return ollamaLocations(process.platform, process.env).find(existsSync) ?? (await askSearchPath())
}

export function ollamaLocations(platform: string, environment: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') return MAC_LOCATIONS
  if (platform !== 'win32') return OTHER_LOCATIONS
  return WINDOWS_LOCATIONS.flatMap(([variable, path]) => {
    const folder = environment[variable]
    return folder ? [`${folder}\\${path}`] : []
  })
}

function askSearchPath(): Promise<string | null> {
  const command = process.platform === 'win32' ? 'where' : 'which'
  return new Promise((resolve) => {
    execFile(command, ['ollama'], { windowsHide: true }, (failure, output) => {
      const path = failure ? undefined : output.split(/\r?\n/).find((line) => line.trim() !== '')
      resolve(path?.trim() ?? null)
    })
  })
}

/** The server belongs to the user, not to us: it is never stopped, and goes on when we quit. */
export function startOllamaProgram(program: string): void {
  const { command, args, detached } = ollamaLaunch(program, process.platform, existsSync)
  const options: SpawnOptions = { detached, stdio: 'ignore', windowsHide: true }
  const child = spawn(command, args, options)
  child.on('error', () => {})
  child.unref()
}

/** On Windows the server's own tray program starts it, when there is one. */
export function ollamaLaunch(
  program: string,
  platform: string,
  exists: (path: string) => boolean,
): { command: string; args: string[]; detached: boolean } {
  if (platform !== 'win32') return { command: program, args: ['serve'], detached: true }
  const trayProgram = win32.join(win32.dirname(program), 'ollama app.exe')
  return trayProgram !== program && exists(trayProgram)
    ? { command: trayProgram, args: [], detached: true }
    : { command: program, args: ['serve'], detached: false }
}
