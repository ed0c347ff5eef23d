import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { Response } from 'undici'
import { causeOf, type VyraError } from '../../shared/errors.ts'
import { type HttpClient, patientFetch } from '../system/http-client.ts'
import { runtimeFailure } from './runtime-failure.ts'
import type { RuntimePart } from './runtime-index.ts'

interface PartDownloadOptions {
  fetchImpl?: HttpClient
  /** A transfer that moves may take its time; one that delivers nothing for so long is cut off. */
  stallTimeoutMs?: number
  attempts?: number
  /** A laptop that has just woken up, or changes its Wi-Fi, is offline for some seconds. */
  retryPauseMs?: number
  onAttemptFailed?(message: string, attempt: number, attempts: number): void
}

/** Fetches one part to `path` and answers its size. Each attempt goes on where the last one broke off. */
export async function downloadPart(
  part: RuntimePart,
  path: string,
  {
    fetchImpl = patientFetch,
    stallTimeoutMs = 60_000,
    attempts = 3,
    retryPauseMs = 8000,
    onAttemptFailed,
  }: PartDownloadOptions = {},
): Promise<number> {
  await rm(path, { force: true })
  const tries = Math.max(1, attempts)
  for (let attempt = 1; ; attempt++) {
    try {
      await transfer(part, path, fetchImpl, stallTimeoutMs)
      return await verifiedSize(part, path)
    } catch (thrown) {
      onAttemptFailed?.(causeOf(thrown), attempt, tries)
      if (attempt < tries) {
        await delay(retryPauseMs)
        continue
      }
      await rm(path, { force: true }).catch(() => {})
      throw thrown
    }
  }
}

export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

async function verifiedSize(part: RuntimePart, path: string): Promise<number> {
  const size = await fileSize(path)
  if (size !== part.size) throw wrongSize(part, size)
  if ((await sha256File(path)) !== part.sha256) {
    await rm(path, { force: true })
    throw runtimeFailure(`런타임 부품 해시 불일치 (${part.name})`)
  }
  return size
}

async function transfer(part: RuntimePart, path: string, fetchImpl: HttpClient, stallTimeoutMs: number): Promise<void> {
  let offset = await fileSize(path)
  if (offset >= part.size) {
    await rm(path, { force: true })
    offset = 0
  }
  let size = 0
  const stall = new AbortController()
  const timer = setTimeout(() => {
    const seconds = Math.round(stallTimeoutMs / 1000)
    stall.abort(runtimeFailure(`런타임 부품 전송이 ${seconds}초 동안 멈췄습니다 (${part.name})`))
  }, stallTimeoutMs)
  try {
    const response = await fetchImpl(part.url, {
      headers: offset > 0 ? { Range: `bytes=${offset}-` } : {},
      signal: stall.signal,
    })
    const { body } = response
    if (!response.ok || !body) {
      if (offset > 0) await rm(path, { force: true })
      await body?.cancel()
      throw runtimeFailure(`런타임 부품을 받을 수 없습니다 (HTTP ${response.status}): ${part.name}`)
    }
    // A hotel's network answers everything with its own page, which must not take the place of what has come.
    if (response.headers.get('content-type')?.includes('text/html')) {
      await body.cancel()
      throw runtimeFailure(`런타임 부품 대신 웹 페이지를 받았습니다 (${part.name})`)
    }
    const resumes = offset > 0 && response.status === 206
    if (resumes && rangeStart(response) !== offset) {
      await rm(path, { force: true })
      await body.cancel()
      throw runtimeFailure(`런타임 부품 이어 받기 범위가 맞지 않습니다 (${part.name})`)
    }
    size = resumes ? offset : 0
    const guard = new Transform({
      transform(chunk, _, done) {
        timer.refresh()
        size += chunk.length
        // A server that never stops sending must not fill the disk.
        if (size > part.size) done(wrongSize(part, size))
        else done(null, chunk)
      },
    })
    await pipeline(Readable.fromWeb(body), guard, createWriteStream(path, { flags: resumes ? 'a' : 'w' }), {
      signal: stall.signal,
    })
  } catch (thrown) {
    if (size > part.size) await rm(path, { force: true })
    throw stall.signal.aborted ? stall.signal.reason : thrown
  } finally {
    clearTimeout(timer)
  }
}

function wrongSize(part: RuntimePart, size: number): VyraError {
  return runtimeFailure(`런타임 부품 크기 불일치 (${part.name}: ${size} != ${part.size})`)
}

function rangeStart(response: Response): number | undefined {
  const start = /^bytes (\d+)-\d+\/(?:\d+|\*)$/i.exec(response.headers.get('content-range') ?? '')?.[1]
  return start === undefined ? undefined : Number(start)
}

async function fileSize(path: string): Promise<number> {
  return stat(path).then(
    ({ size }) => size,
    () => 0,
  )
}
