import { spawn } from 'node:child_process'
import { extname } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import type { TellOfInput } from './desktop-input.ts'
import { getLogger } from './logger.ts'
import { ownNode } from './own-node.ts'

const SCRIPT = new URL(`./desktop-input-process${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)

/** Hears the desktop by a process of its own. Answers how to stop it; `onEnd` hears when it ends by itself. */
export function hearDesktop(tell: TellOfInput, onEnd: () => void): () => void {
  const { program, env } = ownNode()
  const child = spawn(program, [fileURLToPath(SCRIPT)], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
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
    if (line === '') getLogger('GlobalInputHook').info('uiohook started (global input hook active)')
    else if (isWanted) tell(...(JSON.parse(line) as Parameters<TellOfInput>))
  })
  createInterface({ input: child.stderr }).on('line', (line) => {
    getLogger('GlobalInputHook').warn(line)
    // A Mac has switched the hook off. It switches itself on again, also where it no longer has access and holds up
    // all keys and clicks. A new one asks first.
    if (line.includes('CGEventTap timeout')) child.kill('SIGKILL')
  })
  return () => {
    isWanted = false
    child.kill('SIGKILL')
  }
}
