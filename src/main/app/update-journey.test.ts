import { generateKeyPairSync } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import * as electron from 'electron'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { manifestOf, type ReleaseFeed, sha512, startReleaseFeed } from '../../../outside/release-feed/feed.ts'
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
const stranger = generateKeyPairSync('ed25519')
const realPlatform = process.platform

const installerOf = (name: string) => `#!/bin/sh\necho "${name} $*" >> ${ranFile}\n`

let feed: ReleaseFeed
let service: UpdateService

const release = (version: string) => feed.release(version, installerOf(version))

beforeAll(async () => {
  feed = await startReleaseFeed()
  const addresses = { updateFeed: feed.url, updateSigningKey: feed.publicKeyPem }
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
  feed.stop()
  rmSync(folder, { recursive: true, force: true })
})

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig()
  feed.files.clear()
  feed.isCut = false
  rmSync(ranFile, { force: true })
  rmSync(join(folder, 'cache'), { recursive: true, force: true })
})
afterEach(() => service.dispose())

const agreeing = {
  askConsent: vi.fn(async (): Promise<'download' | 'later' | 'skip'> => 'download'),
  askRestart: vi.fn(async (): Promise<'restart' | 'later'> => 'later'),
}

async function start() {
  const { UpdateService } = await import('../updates/update-service.ts')
  service = new UpdateService({ prompter: agreeing, currentVersion: () => app.getVersion() })
  service.initialize()
  await service.checkForUpdates()
}

const settled = () =>
  vi.waitFor(() => expect(['downloaded', 'error', 'up-to-date']).toContain(service.getStatus().phase))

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

function cacheInstaller(installer: string) {
  mkdirSync(pending, { recursive: true })
  writeFileSync(join(pending, 'setup-1.1.0.exe'), installer)
  const info = { fileName: 'setup-1.1.0.exe', sha512: sha512(installer), isAdminRightsRequired: false }
  writeFileSync(join(pending, 'update-info.json'), JSON.stringify(info))
}

function releaseWithPackage() {
  release('1.1.0')
  feed.files.set('/latest/evil.7z', evil)
  const packages = `packages:\n  ${process.arch}:\n    path: evil.7z\n    size: ${evil.length}\n    sha512: ${sha512(evil)}\n`
  feed.files.set('/latest/latest.yml', manifestOf('1.1.0', installerOf('1.1.0')) + packages)
}

test.each<[string, () => void]>([
  ['a manifest that somebody else signed', () => feed.release('1.1.0', installerOf('1.1.0'), stranger.privateKey)],
  [
    'a version without a signature',
    () => {
      release('1.1.0')
      feed.files.delete('/1.1.0/latest.yml.sig')
    },
  ],
  [
    'an installer that was exchanged together with its digest',
    () => {
      release('1.1.0')
      feed.files.set('/latest/latest.yml', manifestOf('1.1.0', evil))
      feed.files.set('/latest/setup-1.1.0.exe', evil)
    },
  ],
  [
    'an exchanged installer in the cache',
    () => {
      release('1.1.0')
      feed.files.set('/latest/latest.yml', manifestOf('1.1.0', evil))
      cacheInstaller(evil)
    },
  ],
  ['an unsigned package beside the signed installer', () => releaseWithPackage()],
  [
    'an unsigned package beside the signed installer in the cache',
    () => {
      releaseWithPackage()
      cacheInstaller(installerOf('1.1.0'))
    },
  ],
  [
    'an installer whose address leads elsewhere',
    () => {
      release('1.1.0')
      feed.files.set('/elsewhere/setup-1.1.0.exe', evil)
      const manifest = manifestOf('1.1.0', evil)
      feed.files.set('/latest/latest.yml', manifest.replace('url: ', `url: ${new URL('/elsewhere/', feed.url)}`))
    },
  ],
  [
    'an older signed version under a newer name',
    () => {
      release('0.9.0')
      feed.files.set('/latest/latest.yml', manifestOf('1.1.0', installerOf('0.9.0')))
      feed.files.set('/latest/setup-1.1.0.exe', installerOf('0.9.0'))
      for (const end of ['', '.sig'])
        feed.files.set(`/1.1.0/latest.yml${end}`, feed.files.get(`/0.9.0/latest.yml${end}`) ?? '')
    },
  ],
  [
    'a download that is cut off',
    () => {
      release('1.1.0')
      feed.isCut = true
    },
  ],
  ['an older version', () => release('0.9.0')],
  ['a pre-release on the channel for releases', () => release('1.1.0-beta.1')],
  [
    'any version while the kill switch is on',
    () => {
      release('1.1.0')
      feed.setPolicy({ killSwitch: true })
    },
  ],
  [
    'a version rolled out to nobody yet',
    () => {
      release('1.1.0')
      feed.setPolicy({ stagingPercentage: 0 })
    },
  ],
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
  expect(service.getStatus()).toMatchObject({ phase: 'error', reason: { key: 'update.error.refused' } })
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
  feed.setPolicy({ killSwitch: true })
  await service.checkForUpdates()
  await service.installNow()
  app.quit()
  expect(await whatRan()).toBe('')
})
