import { createSocket, type Socket } from 'node:dgram'
import { type AddressInfo, createServer } from 'node:net'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { LOOPBACK_HOST } from '../../shared/loopback.ts'

/** Held until this process ends. */
const claims = new Map<number, Socket>()

/** With it the system gives any port that is free. */
const ANY = 0

/**
 * The first port from `start` upward that can be bound on the loopback address, else any. The engine binds it
 * only seconds later, so this process claims it meanwhile: another one of this program, started at
 * the same time, takes the next port.
 */
export async function findFreeLoopbackPort(start: number, attempts: number): Promise<number> {
  for (let port = start; port < start + attempts; port++) {
    if ((await claim(port)) && (await bindOnce(port))) return port
  }
  // Windows reserves whole blocks for virtual machines.
  const port = await bindOnce(ANY)
  if (port) return port
  throw new VyraError(ErrorCode.STTSidecarSpawnFailed, `Free port not found in range ${start}~${start + attempts - 1}`)
}

/** The datagram port of the same number is the claim: only one process gets it, and no crash leaves it behind. */
function claim(port: number): Promise<boolean> {
  if (claims.has(port)) return Promise.resolve(true)
  return new Promise((resolve) => {
    const socket = createSocket('udp4')
    socket.once('error', (error: NodeJS.ErrnoException) => {
      socket.close()
      // Where the system forbids the claim itself, the port may still be had.
      resolve(error.code !== 'EADDRINUSE')
    })
    socket.bind({ port, address: LOOPBACK_HOST, exclusive: true }, () => {
      claims.set(port, socket.unref())
      resolve(true)
    })
  })
}

/** Answers the port, or null where it can't be had. */
function bindOnce(port: number): Promise<number | null> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE' || error.code === 'EACCES') resolve(null)
      else reject(new VyraError(ErrorCode.STTSidecarSpawnFailed, `Port probe failed: ${error.message}`))
    })
    server.listen(port, LOOPBACK_HOST, () => {
      const { port: bound } = server.address() as AddressInfo
      server.close(() => resolve(bound))
    })
  })
}
