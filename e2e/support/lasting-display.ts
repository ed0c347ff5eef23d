import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Socket } from 'node:net'

/**
 * An X display for code that holds a connection for as long as its process lives, and dies when the
 * display goes first, as the input hook does: it ends when this process has closed its end of a pipe.
 */
export async function openLastingDisplay({ windowManager = false } = {}): Promise<string> {
  const manager = windowManager ? 'read number <&4; DISPLAY=":$number" openbox --sm-disable & ' : ''
  // Without -noreset the display begins anew when its first client leaves, and refuses the next one meanwhile.
  const script = `Xvfb -displayfd 3 -screen 0 1280x900x24 -nolisten tcp -noreset & server=$!; ${manager}cat > /dev/null; kill $server`
  const shell = spawn('sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore', 'pipe', 'pipe'] })
  const [stdin, answer, toManager] = [shell.stdin, shell.stdio[3], shell.stdio[4]] as Socket[]
  const [number] = await once(answer as Socket, 'data')
  toManager?.end(String(number))
  shell.unref()
  for (const handle of [stdin, answer, toManager]) handle?.unref()
  return `:${String(number).trim()}`
}
