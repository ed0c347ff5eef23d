import { createHash } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { ModelAddresses } from './model-files.ts'

/** A transfer that moves may take its time. */
const STALL_MS = 30_000
/** In a row, without a single byte between them. */
const FAILED_ATTEMPTS = 4
/** Once something has come: a laptop sleeps, changes its Wi-Fi, and has to sign in there. */
const LONGEST_OUTAGE_MS = 180_000
const PAUSE_MS = 1_000

interface TransferProgress {
  downloaded: number
  total: number
}

/** An answer that no later attempt would change. */
class Refusal extends Error {}

interface Target {
  size: number
  sha256: string
  /** Named after its digest, so that a later version never goes on with an earlier one's bytes. */
  part: string
}

/**
 * Fetches a model to its place. What a broken connection or an ended engine has left is used again, and
 * nothing gets the model's own name before its digest is right.
 */
export async function downloadModel(
  addresses: ModelAddresses,
  path: string,
  signal: AbortSignal,
  tell: (progress: TransferProgress) => void,
): Promise<void> {
  const target = await persistently(signal, () => describe(addresses.description, path, signal))
  try {
    await persistently(signal, () => transfer(addresses.file, target, signal, tell))
    await verify(target)
    renameSync(target.part, path)
  } catch (thrown) {
    // Whoever cancels wants the space back too.
    if (signal.aborted) rmSync(target.part, { force: true })
    throw thrown
  }
}

/** Makes room for a model in place of what can't be read as one. The download deletes it. */
export function setAside(path: string): void {
  renameSync(path, join(dirname(path), 'unreadable.part'))
}

/** Tries again for as long as each attempt gets further than the last. */
async function persistently<Result>(signal: AbortSignal, attempt: () => Promise<Result>): Promise<Result> {
  let movedAt = Number.NEGATIVE_INFINITY
  for (let failed = 1; ; failed++) {
    try {
      return await attempt()
    } catch (thrown) {
      if (signal.aborted || thrown instanceof Refusal) throw thrown
      if (thrown instanceof Interrupted && thrown.moved) movedAt = performance.now()
      if (failed >= FAILED_ATTEMPTS && performance.now() - movedAt > LONGEST_OUTAGE_MS) throw thrown
      await delay(PAUSE_MS, undefined, { signal })
    }
  }
}

class Interrupted extends Error {
  readonly moved: boolean
  constructor(cause: unknown, moved: boolean) {
    super(describeFailure(cause))
    this.moved = moved
  }
}

/** The home keeps large files apart and describes them in three lines. */
async function describe(address: string, path: string, signal: AbortSignal): Promise<Target> {
  const reply = await request(address, {}, AbortSignal.any([signal, AbortSignal.timeout(STALL_MS)]))
  const text = (await reply.text()).slice(0, 1000)
  const sha256 = /^oid sha256:([0-9a-f]{64})$/m.exec(text)?.[1]
  const size = Number(/^size (\d+)$/m.exec(text)?.[1])
  if (!sha256 || !size) throw new Refusal('The home of the models did not tell the digest of this one')
  const folder = dirname(path)
  const part = join(folder, `${sha256.slice(0, 16)}.part`)
  mkdirSync(folder, { recursive: true })
  for (const name of readdirSync(folder)) {
    if (name.endsWith('.part') && join(folder, name) !== part) rmSync(join(folder, name), { force: true })
  }
  return { size, sha256, part }
}

async function transfer(
  address: string,
  { size, part }: Target,
  signal: AbortSignal,
  tell: (progress: TransferProgress) => void,
): Promise<void> {
  const there = statSync(part, { throwIfNoEntry: false })?.size ?? 0
  if (there === size) return
  const offset = there < size ? there : 0
  requireSpace(part, size - there)
  const stall = new AbortController()
  const timer = setTimeout(() => stall.abort(new Error('The transfer has stopped')), STALL_MS)
  const either = AbortSignal.any([signal, stall.signal])
  let downloaded = offset
  try {
    const reply = await request(address, offset ? { Range: `bytes=${offset}-` } : {}, either)
    const resumes = reply.status === 206 && reply.headers.get('content-range')?.startsWith(`bytes ${offset}-`)
    if (reply.status === 206 && !resumes) throw new Error('The server answered another part of the file')
    if (!resumes) downloaded = 0
    const counter = new Transform({
      transform(chunk, _, done) {
        timer.refresh()
        downloaded += chunk.length
        tell({ downloaded, total: size })
        // A server that never stops sending must not fill the disk.
        done(downloaded > size ? new Refusal('The file is larger than it should be') : null, chunk)
      },
    })
    // Else a power failure could leave a checked model with zeros in it, which loads and hears nothing right.
    const file = createWriteStream(part, { flags: resumes ? 'a' : 'w', flush: true })
    await pipeline(Readable.fromWeb(reply.body as never), counter, file, { signal: either })
    if (downloaded < size) throw new Error('The connection ended early')
  } catch (thrown) {
    if (isOwnFault(thrown)) rmSync(part, { force: true })
    if (thrown instanceof Refusal || isOwnFault(thrown)) throw new Refusal(describeFailure(thrown))
    throw new Interrupted(stall.signal.aborted ? stall.signal.reason : thrown, downloaded > offset)
  } finally {
    clearTimeout(timer)
  }
}

/** A disk that the model filled to the last byte would fail everything else on the machine too. */
function requireSpace(part: string, bytes: number): void {
  const { bavail, bsize } = statfsSync(dirname(part))
  if (bavail * bsize > bytes) return
  rmSync(part, { force: true })
  throw new Refusal(`No space left for this model, which needs ${Math.ceil(bytes / 1e6)} MB`)
}

async function request(address: string, headers: Record<string, string>, signal: AbortSignal): Promise<Response> {
  const reply = await fetch(address, { headers, signal }).catch((thrown) => {
    throw signal.aborted ? thrown : new Error(`${new URL(address).host} can't be reached`, { cause: thrown.cause })
  })
  const isPage = reply.headers.get('content-type')?.includes('text/html')
  if (reply.ok && !isPage) return reply
  await reply.body?.cancel()
  // A hotel's network answers everything with its own page, which must not take the place of what has come.
  if (reply.ok) throw new Error('A web page came in place of the model')
  const message = `The home of the models answered ${reply.status}`
  throw reply.status >= 500 || reply.status === 429 ? new Error(message) : new Refusal(message)
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

async function verify({ part, sha256 }: Target): Promise<void> {
  if ((await digestOf(part)) === sha256) return
  rmSync(part, { force: true })
  throw new Refusal('The downloaded model is damaged. Please download it again')
}

const isOwnFault = (thrown: unknown) =>
  /^(ENOSPC|EACCES|EROFS|EPERM|EDQUOT)$/.test((thrown as { code?: string }).code ?? '')

function describeFailure(thrown: unknown): string {
  const { message, cause } = thrown as Error
  return cause instanceof Error && cause.message ? `${message}: ${cause.message}` : message
}
