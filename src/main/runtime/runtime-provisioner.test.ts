import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Header } from 'tar'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode } from '../../shared/errors.ts'
import { getRuntimeFileHolders } from './runtime-file-holders.ts'
import { RuntimeProvisioner } from './runtime-provisioner.ts'

const disk = vi.hoisted(() => ({ isFull: false }))
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>()
  const createWriteStream: typeof real.createWriteStream = (path, options) =>
    real.createWriteStream(disk.isFull ? '/dev/full' : path, options)
  return { ...real, createWriteStream }
})

interface Entry {
  path: string
  content?: string
  linkpath?: string
}
const STALL_TIMEOUT_MS = 60_000
const ENGINE: Entry[] = [
  { path: 'sidecar', content: 'new engine' },
  { path: '_internal/library', content: 'x'.repeat(3_000) },
]

let folder: string
let server: Server
let feedUrl: string
let parts: Buffer[]
let index: Record<string, unknown>
/** What happens to the next request for a part: sent whole unless it says otherwise. */
let mishaps: ('cut' | 'stall' | 'refuse' | 'endless' | 'page')[]
let ranges: (string | undefined)[]
let sentEndlessly: number

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'runtime-'))
  mishaps = []
  ranges = []
  sentEndlessly = 0
  server = createServer((request, reply) => {
    if (request.url?.endsWith('runtime.json')) return reply.end(JSON.stringify(index))
    const { range } = request.headers
    ranges.push(range)
    const start = Number(/bytes=(\d+)-/.exec(range ?? '')?.[1] ?? 0)
    const part = parts[Number(request.url?.slice(-1))] ?? Buffer.alloc(0)
    const rest = part.subarray(start)
    const mishap = mishaps.shift()
    if (mishap === 'refuse') return reply.writeHead(503).end()
    if (mishap === 'page') return reply.writeHead(200, { 'Content-Type': 'text/html' }).end('<p>Welcome to the hotel')
    if (mishap === 'endless') {
      const more = () => {
        sentEndlessly += 65_536
        if (!reply.destroyed) reply.write(Buffer.alloc(65_536), () => setImmediate(more))
      }
      return more()
    }
    reply.writeHead(start ? 206 : 200, {
      'Content-Length': rest.length,
      ...(start && { 'Content-Range': `bytes ${start}-${part.length - 1}/${part.length}` }),
    })
    if (!mishap) return reply.end(rest)
    reply.write(rest.subarray(0, 600))
    const received = join(folder, 'runtime', '.download-sidecar', request.url?.slice(1) ?? '')
    const breakOff = () => {
      // What isn't on the disk yet would be fetched again.
      if (statSync(received, { throwIfNoEntry: false })?.size !== start + 600) setImmediate(breakOff)
      else if (mishap === 'cut') reply.destroy()
      else vi.advanceTimersByTime(STALL_TIMEOUT_MS)
    }
    breakOff()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  feedUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  publish(ENGINE)
})
afterEach(() => {
  vi.useRealTimers()
  disk.isFull = false
  server.close()
  server.closeAllConnections()
  rmSync(folder, { recursive: true })
})

function archiveOf(entries: Entry[]): Buffer {
  const blocks = entries.flatMap(({ path, content = '', linkpath }) => {
    const header = Buffer.alloc(512)
    const type = linkpath ? 'SymbolicLink' : 'File'
    new Header({ path, linkpath, type, mode: 0o755, size: content.length }).encode(header)
    return [header, Buffer.from(content.padEnd(Math.ceil(content.length / 512) * 512, '\0'))]
  })
  return Buffer.concat([...blocks, Buffer.alloc(1024)])
}

function publish(entries: Entry[], version = '1.16.0', rest: Record<string, unknown> = {}): void {
  const archive = archiveOf(entries)
  parts = [archive.subarray(0, 2_000), archive.subarray(2_000)]
  index = {
    version,
    components: {
      sidecar: {
        archive: 'sidecar.tar',
        sha256: sha256(archive),
        totalSize: archive.length,
        parts: parts.map((part, number) => ({
          name: `part-${number}`,
          size: part.length,
          sha256: sha256(part),
          url: `${feedUrl}/part-${number}`,
        })),
        ...rest,
      },
    },
  }
}

const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex').toUpperCase()
const provisioner = () =>
  new RuntimeProvisioner({ userDataDir: () => folder, feedUrl, stallTimeoutMs: STALL_TIMEOUT_MS, retryPauseMs: 0 })
const installed = () => readFileSync(join(folder, 'runtime', 'sidecar', 'sidecar'), 'utf8')

function installOld(version: string): void {
  mkdirSync(join(folder, 'runtime', 'sidecar', '_internal'), { recursive: true })
  writeFileSync(join(folder, 'runtime', 'sidecar', 'sidecar'), 'old engine')
  writeFileSync(join(folder, 'runtime', 'sidecar', '.runtime-version'), version)
}

test('an outdated engine is replaced once for everyone who asks, and a current one is left alone', async () => {
  installOld('1.15.2')
  const runtime = provisioner()
  const phases: string[] = []
  runtime.on('progress', ({ phase, percent }) => phases.push(`${phase} ${percent}`))
  const paths = await Promise.all([runtime.ensure('sidecar'), runtime.ensure('sidecar')])
  expect(new Set(paths)).toEqual(new Set([runtime.binaryPath('sidecar')]))
  expect(installed()).toBe('new engine')
  expect(phases).toEqual([
    'index 0',
    expect.stringMatching(/^downloading/),
    'downloading 100',
    'extracting 100',
    'done 100',
  ])
  await runtime.ensure('sidecar')
  expect(ranges).toHaveLength(2)
  expect(readdirSync(join(folder, 'runtime'))).toEqual(['sidecar'])
})

test('a download that breaks off or stalls goes on from there', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  mishaps = ['cut', 'stall']
  await provisioner().ensure('sidecar')
  expect(ranges).toEqual([undefined, 'bytes=600-', 'bytes=1200-', undefined])
  expect(installed()).toBe('new engine')
})

test('a web page in place of a part takes away nothing that has come', async () => {
  mishaps = ['cut', 'page']
  await provisioner().ensure('sidecar')
  expect(ranges).toEqual([undefined, 'bytes=600-', 'bytes=600-', undefined])
  expect(installed()).toBe('new engine')
})

test('a part that is longer than stated is cut off and fetched anew', async () => {
  mishaps = ['cut', 'endless']
  await provisioner().ensure('sidecar')
  expect(ranges).toEqual([undefined, 'bytes=600-', undefined, undefined])
  expect(sentEndlessly).toBeLessThan(10_000_000)
  expect(installed()).toBe('new engine')
})

test.each([
  ['a feed that refuses', () => (mishaps = ['refuse', 'refuse', 'refuse']), 'HTTP 503'],
  ['a changed part', () => parts.splice(0, 1, Buffer.alloc(2_000)), '부품 해시 불일치'],
  [
    'an archive with another digest',
    () => publish(ENGINE, '1.16.0', { sha256: 'a'.repeat(64) }),
    '아카이브 해시 불일치',
  ],
  ['an archive without its libraries', () => publish([{ path: 'sidecar', content: 'x' }]), '필수 파일이 없습니다'],
  [
    'a link that leads outside',
    () => publish([...ENGINE, { path: 'escape', linkpath: '/etc' }, { path: 'escape/x', content: 'x' }]),
    '',
  ],
  ['an absolute path', () => publish([...ENGINE, { path: join(tmpdir(), 'runtime-escape'), content: 'x' }]), ''],
  ['a full disk', () => (disk.isFull = true), 'ENOSPC'],
])('%s leaves the installed engine as it is', async (_, damage, message) => {
  installOld('1.15.0')
  damage()
  await expect(provisioner().ensure('sidecar')).rejects.toMatchObject({
    code: ErrorCode.STTSidecarSpawnFailed,
    message: expect.stringContaining(message),
  })
  expect(installed()).toBe('old engine')
  expect(readdirSync(join(folder, 'runtime'))).toEqual(['sidecar'])
  expect(existsSync(join(tmpdir(), 'runtime-escape'))).toBe(false)
})

test('an entry that climbs out of the archive is skipped', async () => {
  publish([{ path: '../../escape', content: 'x' }, ...ENGINE])
  await provisioner().ensure('sidecar')
  expect(existsSync(join(folder, 'escape'))).toBe(false)
  expect(installed()).toBe('new engine')
})

test('a feed that is too old leaves an installed engine in use, unless a fresh one was asked for', async () => {
  publish(ENGINE, '1.15.9')
  await expect(provisioner().ensure('sidecar')).rejects.toMatchObject({ rejection: 'feed-outdated' })
  installOld('1.15.0')
  expect(await provisioner().ensure('sidecar')).toContain('sidecar')
  await expect(provisioner().ensure('sidecar', { force: true })).rejects.toMatchObject({ rejection: 'feed-outdated' })
  index.platform = 'another'
  index.arch = 'x64'
  await expect(provisioner().ensure('sidecar')).rejects.toMatchObject({ rejection: 'platform-mismatch' })
})

test('running users let go of the files for the swap and take them up again, in the opposite order', async () => {
  const steps: string[] = []
  const holder = (name: string) => ({
    name,
    release: async () => {
      steps.push(`${name} released`)
      return async () => {
        steps.push(`${name} back`)
      }
    },
  })
  const dir = join(folder, 'runtime', 'sidecar')
  const registry = getRuntimeFileHolders()
  const undo = [registry.register(dir, holder('a')), registry.register(join(dir, '_internal'), holder('b'))]
  await provisioner().ensure('sidecar')
  expect(steps).toEqual(['a released', 'b released', 'b back', 'a back'])
  undo.push(registry.register(dir, { name: 'c', release: () => Promise.reject(new Error('busy')) }))
  steps.length = 0
  await expect(provisioner().ensure('sidecar', { force: true })).rejects.toThrow(
    'c 이(가) 런타임 파일을 놓지 못했습니다: busy',
  )
  expect(steps).toEqual(['a released', 'b released', 'b back', 'a back'])
  for (const unregister of undo) unregister()
})
