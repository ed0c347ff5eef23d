import { spawn } from 'node:child_process'

const PATIENCE_MS = 2000

/** Hands something to a program of the desktop; answers why that failed, or an empty text. */
export function handTo(program: string, ...values: string[]): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(program, values, { detached: true, stdio: 'ignore' })
    // What was opened may stay in the foreground of the helper for hours.
    const patience = setTimeout(() => resolve(''), PATIENCE_MS)
    const finish = (problem: string) => {
      clearTimeout(patience)
      resolve(problem)
    }
    child.unref()
    child.once('error', ({ message }) => finish(message))
    child.once('exit', (code) => finish(code === 0 ? '' : `${program} ended with ${code}`))
  })
}
