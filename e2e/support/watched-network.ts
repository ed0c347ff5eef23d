import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from './remove-folder.ts'

/** Notes where a program wants to go, and lets none of it leave the machine. */
interface WatchedNetwork {
  /** For Chromium, whose requests go through a proxy. */
  args: string[]
  /** For Node, which notes its own connections. */
  environment: Record<string, string>
  wanted(): string[]
  stop(): void
}

export async function watchNetwork(): Promise<WatchedNetwork> {
  const folder = mkdtempSync(join(tmpdir(), 'vyra-network-'))
  const log = join(folder, 'connections')
  const requested: string[] = []
  const proxy = createServer((request, response) => {
    requested.push(request.url ?? '')
    response.writeHead(502).end()
  })
  proxy.on('connect', (request, socket) => {
    requested.push(request.url ?? '')
    socket.end('HTTP/1.1 502 Refused\r\n\r\n')
  })
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const { port } = proxy.address() as AddressInfo
  return {
    args: [`--proxy-server=http://127.0.0.1:${port}`],
    environment: {
      NODE_OPTIONS: `--require ${join(import.meta.dirname, 'note-connections.cjs')}`,
      CONNECTIONS_LOG: log,
    },
    wanted: () => [...requested, ...(existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : [])],
    stop() {
      proxy.close()
      removeFolder(folder)
    },
  }
}
