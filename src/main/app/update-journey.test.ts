import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import * as electron from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import type { UpdateService } from '../updates/update-service.ts'
import { createMainWindow } from '../windows/main-window.ts'
import { setupLifecycle } from './lifecycle.ts'

/**
 * The real updater as on Windows, against a feed on this machine. An "installer" is a script that
 * notes how it was called, so that each case shows what really ran.
 */
const { app } = electron
const folder = mkdtempSync(join(tmpdir(), 'updates-'))
const ranFile = join(folder, 'ran')
const pending = join(folder, 'cache/vyra-voice-updater/pending')
const publisher = generateKeyPairSync('ed25519')
const stranger = generateKeyPairSync('ed25519')
const publicKeyPem = publisher.publicKey.export({ type: 'spki', format: 'pem' }) as string
const addresses = { updateFeed: '', updateSigningKey: publicKeyPem }
const realPlatform = process.platform

const installerOf = (name: string) => `#!/bin/sh\necho "${name} $*" >> ${ranFile}\n`
const sha512 = (text: string) => createHash('sha512').update(text).digest('base64')
const manifestOf = (version: string, installer: string) =>
  `version: ${version}\nfiles:\n  - url: setup-${version}.exe\n    sha512: ${sha512(installer)}\n    size: ${installer.length}\npath: setup-${version}.exe\nsha512: ${sha512(installer)}\nreleaseDate: '2026-01-01T00:00:00.000Z'\n`

let server: Server
let feed: Map<string, string>
let isCut: boolean
let service: UpdateService

/** What the publisher uploads for a release. */
function release(version: string, installer = installerOf(version), key = publisher.privateKey, policy = {}) {
  setPolicy(policy)
  const manifest = manifestOf(version, installer)
  feed.set('/latest/latest.yml', manifest)
  feed.set(`/latest/setup-${version}.exe`, installer)
  feed.set(`/${version}/latest.yml`, manifest)
  feed.set(`/${version}/latest.yml.sig`, `${sign(null, Buffer.from(manifest), key).toString('base64')}\n`)
}

const setPolicy = (policy: object) => feed.set('/latest/update-policy.json', JSON.stringify(policy))

beforeAll(async () => {
  server = createServer((request, response) => {
    const text = feed.get(new URL(request.url ?? '', 'http://feed').pathname)
    response.writeHead(text === undefined ? 404 : 200, text === undefined ? {} : { 'content-length': text.length })
    if (isCut && text?.startsWith('#!')) response.write(text.slice(0, 10), () => response.destroy())
    else response.end(text)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  addresses.updateFeed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/latest`
  vi.doMock('../../shared/settings/service-addresses.ts', () => ({ SERVICE_ADDRESSES: addresses }))

  // The library looks for the shell by itself.
  const require = createRequire(import.meta.url)
  const path = require.resolve('electron')
  require.cache[path] = Object.assign(Object.create(null), { id: path, exports: electron, loaded: true })

  mkdirSync(join(folder, 'resources'))
  writeFileSync(join(folder, 'resources/app-update.yml'), 'updaterCacheDirName: vyra-voice-updater\n')
  writeFileSync(join(folder, 'Uninstall vyra-voice.exe'), '')
  app.setPath('exe', join(folder, 'vyra-voice.exe'))
  app.setPath('userData', join(folder, 'data'))
  Object.assign(app, { isPackaged: true })
  Object.assign(process, { resourcesPath: join(folder, 'resources') })
  vi.stubEnv('LOCALAPPDATA', join(folder, 'cache'))
  Object.defineProperty(process, 'platform', { value: 'win32' })
})

afterAll(() => {
  Object.defineProperty(process, 'platform', { value: realPlatform })
  Object.assign(app, { isPackaged: false })
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig()
  feed = new Map()
  isCut = false
  rmSync(ranFile, { force: true })
  rmSync(join(folder, 'cache'), { recursive: true, force: true })
})
afterEach(() => service.dispose())

const agreeing = {
  askConsent: vi.fn(async (): Promise<'download' | 'later' | 'skip'> => 'download'),
  askRestart: vi.fn(async (): Promise<'restart' | 'later'> => 'later'),
}

async function start(prompter = agreeing) {
  const { UpdateService } = await import('../updates/update-service.ts')
  service = new UpdateService({ prompter, currentVersion: () => app.getVersion() })
  service.initialize()
  await service.checkForUpdates()
}

const settled = () =>
  vi.waitFor(() => expect(['downloaded', 'error', 'up-to-date']).toContain(service.getStatus().phase), {
    timeout: 10_000,
  })

/** Downloaded files can't be run here as they can on Windows. */
function makeRunnable(version: string) {
  const path = join(pending, `setup-${version}.exe`)
  if (existsSync(path)) chmodSync(path, 0o755)
}

async function whatRan() {
  await new Promise((resolve) => setTimeout(resolve, 150))
  return existsSync(ranFile) ? readFileSync(ranFile, 'utf8').trim() : ''
}

test('installs a signed version when the program ends', async () => {
  release('1.1.0')
  await start()
  await settled()
  makeRunnable('1.1.0')
  expect(service.getStatus()).toMatchObject({ phase: 'downloaded', version: '1.1.0', error: null })
  expect(await whatRan()).toBe('')
  app.quit()
  await vi.waitFor(() => expect(readFileSync(ranFile, 'utf8')).toBe('1.1.0 --updated /S\n'))
})

test('installs on request only after the program has saved everything', async () => {
  release('1.1.0')
  await start()
  await settled()
  makeRunnable('1.1.0')
  setupLifecycle()
  const window = createMainWindow()
  const ranBefore: string[] = []
  getShutdownRegistry().register({ name: 'dictation', dispose: async () => ranBefore.push(await whatRan()) })
  await service.installNow()
  await vi.waitFor(() => expect(readFileSync(ranFile, 'utf8')).toBe('1.1.0 --updated --force-run\n'))
  expect(ranBefore).toEqual([''])
  expect(window.isDestroyed()).toBe(true)
})

const evil = installerOf('evil')

test.each<[string, () => void]>([
  ['a manifest that somebody else signed', () => release('1.1.0', undefined, stranger.privateKey)],
  [
    'a version without a signature',
    () => {
      release('1.1.0')
      feed.delete('/1.1.0/latest.yml.sig')
    },
  ],
  [
    'an installer that was exchanged together with its digest',
    () => {
      release('1.1.0')
      feed.set('/latest/latest.yml', manifestOf('1.1.0', evil))
      feed.set('/latest/setup-1.1.0.exe', evil)
    },
  ],
  [
    'an exchanged installer in the cache',
    () => {
      release('1.1.0')
      feed.set('/latest/latest.yml', manifestOf('1.1.0', evil))
      mkdirSync(pending, { recursive: true })
      writeFileSync(join(pending, 'setup-1.1.0.exe'), evil)
      const info = { fileName: 'setup-1.1.0.exe', sha512: sha512(evil), isAdminRightsRequired: false }
      writeFileSync(join(pending, 'update-info.json'), JSON.stringify(info))
    },
  ],
  [
    'an older signed version under a newer name',
    () => {
      release('0.9.0')
      feed.set('/latest/latest.yml', manifestOf('1.1.0', installerOf('0.9.0')))
      feed.set('/latest/setup-1.1.0.exe', installerOf('0.9.0'))
      for (const end of ['', '.sig']) feed.set(`/1.1.0/latest.yml${end}`, feed.get(`/0.9.0/latest.yml${end}`) ?? '')
    },
  ],
  [
    'a download that is cut off',
    () => {
      release('1.1.0')
      isCut = true
    },
  ],
  ['an older version', () => release('0.9.0')],
  ['a pre-release on the channel for releases', () => release('1.1.0-beta.1')],
  ['any version while the kill switch is on', () => release('1.1.0', undefined, undefined, { killSwitch: true })],
  ['a version rolled out to nobody yet', () => release('1.1.0', undefined, undefined, { stagingPercentage: 0 })],
])('does not install %s', async (_case, prepare) => {
  prepare()
  await start()
  await settled()
  expect(service.getStatus().phase).not.toBe('downloaded')
  for (const version of ['1.1.0', '0.9.0', '1.1.0-beta.1']) makeRunnable(version)
  await service.installNow()
  app.quit()
  expect(await whatRan()).toBe('')
})

test('installs neither at once nor at the end what was exchanged after its check, and fetches it anew', async () => {
  release('1.1.0')
  await start()
  await settled()
  writeFileSync(join(pending, 'setup-1.1.0.exe'), evil)
  makeRunnable('1.1.0')
  await service.installNow()
  expect(service.getStatus()).toMatchObject({ phase: 'error' })
  await service.startDownload()
  await settled()
  expect(service.getStatus()).toMatchObject({ phase: 'downloaded' })
  writeFileSync(join(pending, 'setup-1.1.0.exe'), evil)
  makeRunnable('1.1.0')
  app.quit()
  expect(await whatRan()).toBe('')
})

test('does not install a waiting installer after the kill switch was set', async () => {
  release('1.1.0')
  await start()
  await settled()
  makeRunnable('1.1.0')
  setPolicy({ killSwitch: true })
  await service.checkForUpdates()
  await service.installNow()
  app.quit()
  expect(await whatRan()).toBe('')
})
