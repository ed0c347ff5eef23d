import { spawn } from 'node:child_process'
import { extname } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import type { TellOfInput } from './desktop-input.ts'

const SCRIPT = new URL(`./desktop-input-process${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)

/** Hears the desktop by a process of its own. Answers how to stop it; `onEnd` hears when it ends by itself. */
export function hearDesktop(tell: TellOfInput, onEnd: () => void): () => void {
  // A Mac would show the program's own executable as a second program.
  const { helperExecPath = process.execPath } = process as { helperExecPath?: string }
  const child = spawn(helperExecPath, [fileURLToPath(SCRIPT)], {
    // Or the executable would start the whole program once more.
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
    windowsHide: true,
  })
  let isWanted = true
  const end = () => {
    if (isWanted) onEnd()
    isWanted = false
  }
  child.once('error', end)
  child.once('exit', end)
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (isWanted) tell(...(JSON.parse(line) as Parameters<TellOfInput>))
  })
  return () => {
    isWanted = false
    child.kill('SIGKILL')
  }
}
