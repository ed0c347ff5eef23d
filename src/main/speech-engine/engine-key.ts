import { createHmac, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { LOOPBACK_HOST } from '../../shared/loopback.ts'
import { fetchThrough, type HttpClient, PATIENT } from '../system/http-client.ts'

const KEY = randomUUID()
/** Longer than an engine that hangs is left alone: its end then fails the request, which waits for the next one. */
const PROOF_TIMEOUT_MS = 60_000
const LONGEST_PROOF = 2000

/**
 * Every user of the machine reaches the engine's port. Only who has this key, which the engine gets at its
 * start, may have it do anything.
 */
export const ENGINE_HEADERS = { 'X-Engine-Key': KEY }

const throughProof = fetchThrough({
  ...PATIENT,
  connect({ port }, done) {
    // Otherwise the system keeps the end of a short recording back for 40 ms.
    const socket = connect({ port: Number(port), host: LOOPBACK_HOST, noDelay: true })
    proveEngine(socket, port).then(
      () => done(null, socket),
      (thrown) => {
        socket.destroy()
        done(thrown, null)
      },
    )
  },
})

/**
 * Asks the engine and nobody else: as soon as it ends, another user's program may take its port. So whoever answers
 * there has to prove that it has the key, and hears the question only by the same connection.
 */
export const engineFetch: HttpClient = (url, init) =>
  throughProof(url, { ...init, headers: { ...(init?.headers as Record<string, string>), ...ENGINE_HEADERS } })

async function proveEngine(socket: Socket, port: string): Promise<void> {
  const signal = AbortSignal.timeout(PROOF_TIMEOUT_MS)
  await once(socket, 'connect', { signal })
  const challenge = randomUUID()
  socket.write(`GET /proof HTTP/1.1\r\nHost: ${LOOPBACK_HOST}\r\nX-Challenge: ${challenge}\r\n\r\n`)
  let answer = ''
  while (!answer.endsWith('\r\n\r\n')) {
    await once(socket, 'readable', { signal })
    const piece: Buffer | null = socket.read()
    if (!piece || answer.length > LONGEST_PROOF) break
    answer += piece
  }
  // With the port, so that nobody passes on what the engine answers at another one.
  const proof = createHmac('sha256', KEY).update(`${challenge} ${port}`).digest('hex')
  if (!answer.includes(proof)) throw new Error('Another program has the port of the speech engine')
}
