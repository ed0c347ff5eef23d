import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { totalmem } from 'node:os'
import { win32 } from 'node:path'
import { findOnSearchPath, getBundledOllamaPath } from '../system/paths.ts'
import { parallelRequestsFor } from './server-room.ts'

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

export function findOllamaProgram(): string | undefined {
  return (
    getBundledOllamaPath() ??
    ollamaLocations(process.platform, process.env).find(existsSync) ??
    findOnSearchPath('ollama')
  )
}

export function ollamaLocations(platform: string, environment: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') return MAC_LOCATIONS
  if (platform !== 'win32') return OTHER_LOCATIONS
  return WINDOWS_LOCATIONS.flatMap(([variable, path]) => {
    const folder = environment[variable]
    return folder ? [`${folder}\\${path}`] : []
  })
}

/** The server belongs to the user, not to us: it is never stopped, and goes on when we quit. */
export async function startOllamaProgram(program: string): Promise<void> {
  const { command, args, ...options } = ollamaLaunch(program, process.platform, existsSync)
  const parallel = { OLLAMA_NUM_PARALLEL: String(parallelRequestsFor(totalmem())) }
  const env = { ...parallel, ...process.env, VYRA_OLLAMA: program }
  const child = spawn(command, args, { ...options, env, stdio: 'ignore', windowsHide: true })
  child.unref()
  await once(child, 'spawn')
}

/**
 * On Windows the server's own tray program starts it, when there is one. Children end with their parent
 * there unless they are detached, and what a detached server starts would open console windows: so a
 * command interpreter starts it, and leaves it its own hidden console.
 */
export function ollamaLaunch(
  program: string,
  platform: string,
  exists: (path: string) => boolean,
): { command: string; args: string[]; detached?: boolean; windowsVerbatimArguments?: boolean } {
  if (platform !== 'win32') return { command: program, args: ['serve'], detached: true }
  const trayProgram = win32.join(win32.dirname(program), 'ollama app.exe')
  if (trayProgram === program) return { command: program, args: ['serve'], detached: true }
  if (exists(trayProgram)) return { command: trayProgram, args: [], detached: true }
  const script = '"start "" /b "%VYRA_OLLAMA%" serve"'
  return { command: 'cmd.exe', args: ['/d', '/s', '/c', script], windowsVerbatimArguments: true }
}
