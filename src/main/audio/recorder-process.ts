import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { recorderCommand } from './recorder-command.ts'

export type Recorder = ChildProcessByStdio<Writable, Readable, Readable>

interface Spare {
  child: Recorder
  device: string
}

/** While the recogniser works: to start a process holds up all else for 20 to 40 ms. */
const SOON_MS = 80

/**
 * Starts recorders. To start a process takes longer than a quick speaker waits, so the next one is started beforehand.
 * It opens no microphone before it is told to.
 */
export class RecorderStarter {
  #spare: Spare | undefined
  #soon: NodeJS.Timeout | undefined

  prepare(path: string, device: string): void {
    const { waiting, env } = recorderCommand(path, device)
    if (!waiting || (this.#spare?.device === device && isAlive(this.#spare.child))) return
    this.end()
    const child = launch(waiting.program, waiting.args, env)
    child.on('error', ignore)
    child.stdin.on('error', ignore)
    this.#spare = { child, device }
  }

  prepareSoon(path: string, device: string): void {
    clearTimeout(this.#soon)
    this.#soon = setTimeout(() => this.prepare(path, device), SOON_MS)
  }

  start(path: string, device: string): { child: Recorder; command: string } {
    const { program, args, env } = recorderCommand(path, device)
    const command = [program, ...args].join(' ')
    const spare = this.#spare
    if (spare?.device !== device || !isAlive(spare.child)) return { child: launch(program, args, env), command }
    this.#spare = undefined
    spare.child.stdin.write('\n')
    return { child: spare.child, command }
  }

  end(): void {
    clearTimeout(this.#soon)
    this.#spare?.child.kill()
    this.#spare = undefined
  }
}

const launch = (program: string, args: string[], env: NodeJS.ProcessEnv): Recorder =>
  spawn(program, args, { stdio: ['pipe', 'pipe', 'pipe'], env, windowsHide: true })

const isAlive = ({ pid, exitCode, signalCode }: Recorder) =>
  pid !== undefined && exitCode === null && signalCode === null

function ignore(): void {}
