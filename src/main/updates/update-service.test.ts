import { beforeEach, expect, test, vi } from 'vitest'
import { configGet, initInMemoryConfig } from '../settings/config-service.ts'
import type { UpdaterHandlers } from './shell-updater.ts'
import { parseUpdatePolicy } from './update-policy.ts'
import { UpdateService } from './update-service.ts'

const HOUR = 60 * 60 * 1000

/** Answers of the user that a test gives when it wants to. */
function question<Answer>() {
  const open: ((answer: Answer) => void)[] = []
  return {
    ask: vi.fn((..._values: unknown[]) => new Promise<Answer>((answer) => open.push(answer))),
    async answer(value: Answer) {
      open.shift()?.(value)
      await settle()
    },
  }
}
const settle = () => new Promise((resolve) => setImmediate(resolve))

let handlers: UpdaterHandlers
let offered: string | undefined
let policy: object
let now: number
let consent: ReturnType<typeof question<'download' | 'later' | 'skip'>>
let restart: ReturnType<typeof question<'restart' | 'later'>>
let isArmed: boolean
let service: UpdateService
const updater = {
  checkForUpdates: vi.fn(async () => {
    handlers.onChecking()
    if (offered) handlers.onAvailable({ version: offered })
    else handlers.onNotAvailable('1.0.0')
  }),
  downloadUpdate: vi.fn(async () => {}),
  quitAndInstall: vi.fn(() => true),
  setChannel: vi.fn(),
  setDifferentialDisabled: vi.fn(),
  setAutoInstallOnQuit: (enabled: boolean) => {
    isArmed = enabled
  },
}

beforeEach(() => {
  vi.clearAllMocks()
  initInMemoryConfig()
  offered = '1.1.0'
  policy = {}
  now = 0
  isArmed = false
  consent = question()
  restart = question()
  start()
})

function start() {
  service = new UpdateService({
    createUpdater: (given) => {
      handlers = given
      return updater
    },
    policySource: { load: async () => parseUpdatePolicy(policy) },
    prompter: { askConsent: consent.ask, askRestart: restart.ask },
    currentVersion: () => '1.0.0',
    now: () => now,
  })
  service.initialize()
  service.dispose()
}

async function check() {
  await service.checkForUpdates()
  await settle()
}

async function download() {
  await check()
  await consent.answer('download')
  handlers.onDownloaded(offered ?? '')
  await settle()
}

test('downloads after one question and installs after another', async () => {
  await check()
  expect(consent.ask.mock.calls).toEqual([['1.1.0', undefined, false]])
  expect(updater.downloadUpdate).not.toHaveBeenCalled()
  await consent.answer('download')
  expect(service.getStatus()).toMatchObject({ phase: 'downloading', version: '1.1.0' })
  handlers.onDownloaded('1.1.0')
  await settle()
  expect(updater.quitAndInstall).not.toHaveBeenCalled()
  await restart.answer('restart')
  expect(updater.quitAndInstall.mock.calls).toEqual([[false, true]])
})

test('does not download another version than the one agreed to', async () => {
  await check()
  handlers.onAvailable({ version: '1.2.0' })
  await consent.answer('download')
  expect(updater.downloadUpdate).not.toHaveBeenCalled()
})

test('a kill switch that comes during a question stops what was agreed to', async () => {
  await check()
  policy = { killSwitch: true }
  await check()
  await consent.answer('download')
  expect(updater.downloadUpdate).not.toHaveBeenCalled()

  policy = {}
  now = 24 * HOUR
  await download()
  expect(isArmed).toBe(true)
  policy = { killSwitch: true }
  await restart.answer('restart')
  expect(updater.quitAndInstall).not.toHaveBeenCalled()
  expect(isArmed).toBe(false)
  policy = {}
  await check()
  expect(isArmed).toBe(true)
})

test('a version that becomes mandatory while it waits is installed whatever the answer', async () => {
  await download()
  policy = { minimumSupportedVersion: '1.1.0' }
  await check()
  await restart.answer('later')
  expect(updater.quitAndInstall).toHaveBeenCalledOnce()
})

test('downloads without a question what the publisher forces', async () => {
  policy = { forceInstallBelow: '1.1.0' }
  await check()
  expect(consent.ask).not.toHaveBeenCalled()
  expect(service.getStatus()).toMatchObject({ phase: 'downloading', isMandatory: true })
})

test('asks once a day, and at once after a failed download', async () => {
  await check()
  await check()
  await consent.answer('later')
  await check()
  expect(consent.ask).toHaveBeenCalledTimes(1)
  now = 24 * HOUR
  updater.downloadUpdate.mockRejectedValueOnce(new Error('cut off\n    at somewhere'))
  await check()
  await consent.answer('download')
  expect(service.getStatus()).toMatchObject({ phase: 'error', error: 'cut off', progress: null })
  await check()
  expect(consent.ask).toHaveBeenCalledTimes(3)
})

test.each(['skippedUpdateVersion', 'skipped_update_version'])(
  'a version skipped under "%s" is offered quietly, and no longer skipped once it was downloaded by hand',
  async (key) => {
    initInMemoryConfig({ [key]: '1.1.0' })
    await check()
    expect(service.getStatus()).toMatchObject({ phase: 'available', version: '1.1.0', skipped: true })
    expect(consent.ask).not.toHaveBeenCalled()
    updater.downloadUpdate.mockRejectedValueOnce(new Error('cut off'))
    await service.startDownload()
    await check()
    expect(service.getStatus()).toMatchObject({ phase: 'available', skipped: false })
  },
)

test('an installer that waits is offered again after a check that failed, and fetched anew once it is gone', async () => {
  await download()
  await restart.answer('later')
  handlers.onError('offline')
  expect(service.getStatus()).toMatchObject({ phase: 'error' })
  await check()
  expect(service.getStatus()).toMatchObject({ phase: 'downloaded', version: '1.1.0', error: null })

  updater.quitAndInstall.mockImplementationOnce(() => {
    handlers.onError('no such file')
    return false
  })
  await service.installNow()
  expect(service.getStatus()).toMatchObject({ phase: 'error', error: 'no such file' })
  await check()
  expect(service.getStatus()).toMatchObject({ phase: 'available' })
  expect(consent.ask).toHaveBeenCalledTimes(2)
})

test('an offer during a download changes nothing, and a newer one after it is put to the user', async () => {
  await download()
  await restart.answer('later')
  await check()
  expect(consent.ask).toHaveBeenCalledTimes(1)
  offered = '1.2.0'
  await check()
  expect(service.getStatus()).toMatchObject({ phase: 'downloaded', version: '1.1.0' })
  await consent.answer('download')
  expect(service.getStatus()).toMatchObject({ phase: 'downloading', version: '1.2.0' })
  await check()
  expect(updater.checkForUpdates).toHaveBeenCalledTimes(3)
})

test('asks nobody who is typing, nor about what was meanwhile agreed to in the window', async () => {
  const free = Promise.withResolvers<void>()
  service.untilHandsAreFree = () => free.promise
  const checked = check()
  await vi.waitFor(() => expect(service.getStatus().phase).toBe('available'))
  await service.startDownload()
  free.resolve()
  await checked
  expect(consent.ask).not.toHaveBeenCalled()
})

test('keeps one identity for rollouts, and takes over a channel that was chosen elsewhere', async () => {
  await check()
  const id = configGet('updateDeviceId')
  expect(id).toMatch(/^[\da-f-]{36}$/)
  initInMemoryConfig({ updateDeviceId: id, updateChannel: 'beta' })
  await check()
  expect(configGet('updateDeviceId')).toBe(id)
  expect(updater.setChannel).toHaveBeenLastCalledWith('beta', true)
  expect(service.getStatus().channel).toBe('beta')
})

test('without an updater the status is final', async () => {
  service = new UpdateService({ createUpdater: () => undefined })
  const heard = vi.fn()
  service.on('status-changed', heard)
  service.initialize()
  service.initialize()
  await service.checkForUpdates()
  await service.startDownload()
  await service.installNow()
  expect(heard).toHaveBeenCalledOnce()
  expect(service.getStatus().phase).toBe('disabled')
})
