import { execFile, execFileSync } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)
const labels = new Map<string, string>()

/**
 * Chromium hides the sound server's own recordings of what is played. Under another name it takes them
 * for a microphone; this answers that name, or nothing without such a server.
 */
export async function findDesktopSound(): Promise<string | undefined> {
  try {
    const ask = async (...values: string[]) => (await run('pactl', values, { timeout: 2000 })).stdout.trim()
    const output = await ask('get-default-sink')
    const known = labels.get(output)
    if (known) return known
    const label = `desktop-sound-${process.pid}-${labels.size}`
    const names = [`master=${output}.monitor`, `source_name=${label}`, `source_properties=device.description=${label}`]
    const module = await ask('load-module', 'module-remap-source', ...names)
    labels.set(output, label)
    process.once('exit', () => {
      try {
        execFileSync('pactl', ['unload-module', module], { timeout: 1000, stdio: 'ignore' })
      } catch {
        // It went with its server.
      }
    })
    return label
  } catch {
    return undefined
  }
}
