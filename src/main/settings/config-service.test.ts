import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { resetDesktop, surroundings } from '../../../desktop-stand-in/steering.ts'
import { createDefaultBindingMap } from '../../shared/keys/actions.ts'
import { initLoggerService } from '../system/logger.ts'
import {
  configGet,
  configGetAll,
  configReset,
  configSet,
  initConfigService,
  loadKeyBindings,
  onConfigChanged,
} from './config-service.ts'

const original = fs.readFileSync
let folder: string
let file: string

beforeEach(() => {
  resetDesktop()
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  file = join(folder, 'vyra-voice-config.json')
  app.setPath('userData', folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

const store = (document: unknown) => writeFileSync(file, JSON.stringify(document))
const stored = () => JSON.parse(readFileSync(file, 'utf8'))
/** Makes every write fail, whoever runs the tests. */
const refuseWrites = () => mkdirSync(`${file}.tmp/taken`, { recursive: true })

test('settings survive a restart, and what a newer version added has its default', async () => {
  store({ theme: 'dark', keyBindings: { ...createDefaultBindingMap(), caption: [], command: 'broken' } })
  await initConfigService()
  configSet('language', 'en')
  configSet('somebodysOwn', { list: [1] })
  await initConfigService()
  expect([configGet('theme'), configGet('language'), configGet('closeToTray')]).toEqual(['dark', 'en', true])
  expect(configGet('somebodysOwn')).toEqual({ list: [1] })
  expect(loadKeyBindings()).toEqual({ ...createDefaultBindingMap(), caption: [] })
})

test.each([
  [['de-DE'], 'de'],
  [['sv-SE', 'zh-HK', 'en-US'], 'zh-TW'],
  [['sv-SE'], 'ko'],
  [['c', 'de-DE@euro', 'de-DE'], 'de'],
])('the first start on a system that speaks %j is in "%s"', async (spoken, language) => {
  const system = vi.spyOn(app, 'getPreferredSystemLanguages').mockReturnValue(spoken)
  await initConfigService()
  system.mockReturnValue(['fr'])
  await initConfigService()
  expect(configGet('language')).toBe(language)
  system.mockRestore()
})

test('a file saved by an editor that adds a byte-order mark is read', async () => {
  writeFileSync(file, `\uFEFF${JSON.stringify({ theme: 'dark' })}`)
  await initConfigService()
  expect(configGet('theme')).toBe('dark')
  expect(readdirSync(folder)).toEqual(['vyra-voice-config.json'])
})

test('a write tells every subscriber once, even when one of them fails', async () => {
  await initConfigService()
  const heard: unknown[] = []
  const endings = [
    onConfigChanged(() => {
      throw new Error('broken subscriber')
    }),
    onConfigChanged((event) => heard.push(event)),
  ]
  configSet('theme', 'dark')
  configSet('theme', 'dark')
  configReset('theme')
  for (const end of endings) end()
  configSet('theme', 'nord')
  expect(heard).toEqual([
    { key: 'theme', value: 'dark', previousValue: 'auto' },
    { key: 'theme', value: 'dark', previousValue: 'dark' },
  ])
})

test('a full reset drops keys that have no default', async () => {
  await initConfigService()
  configSet('somebodysOwn', 1)
  configReset()
  expect(configGetAll()).not.toHaveProperty('somebodysOwn')
})

test.each(['{"theme":"da', '', '[1]'])(
  'a damaged file is kept aside and the run starts from the defaults: %j',
  async (text) => {
    writeFileSync(file, text)
    await initConfigService()
    expect(configGet('theme')).toBe('auto')
    configSet('theme', 'nord')
    const aside = readdirSync(folder).find((name) => name.includes('.damaged-'))
    expect(readFileSync(join(folder, aside ?? ''), 'utf8')).toBe(text)
    expect(stored().theme).toBe('nord')
  },
)

test('a file that cannot be written is still read; a refused change is not half done', async () => {
  store({ theme: 'dark' })
  refuseWrites()
  await initConfigService()
  const heard = vi.fn()
  const end = onConfigChanged(heard)
  expect(() => configSet('theme', 'nord')).toThrow()
  end()
  expect(configGet('theme')).toBe('dark')
  expect(heard).not.toHaveBeenCalled()
  expect(stored()).toEqual({ theme: 'dark' })
})

test('a file that is held for a moment is waited for', async () => {
  store({ theme: 'dark' })
  const read = vi.spyOn(fs, 'readFileSync')
  const held = performance.now() + 300
  read.mockImplementation((...given) => {
    if (given[0] === file && performance.now() < held) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    return original(...given)
  })
  syncBuiltinESMExports()
  await initConfigService()
  read.mockRestore()
  syncBuiltinESMExports()
  expect(configGet('theme')).toBe('dark')
})

test('a file that cannot be read is never overwritten', async () => {
  vi.resetModules()
  const fresh = await import('./config-service.ts')
  const { app: freshApp } = await import('electron')
  freshApp.setPath('userData', folder)
  mkdirSync(file)
  await expect(fresh.initConfigService()).rejects.toThrow()
  expect(fresh.configGet('suggestionTriggerDelayMs')).toBe(600)
  fresh.configSet('theme', 'nord')
  expect(fresh.configGet('theme')).toBe('nord')
  expect(readdirSync(folder)).toEqual(['vyra-voice-config.json'])
})

const SECRETS = { authToken: 'secret-login', apiKey: 'secret-provider' }

function setEveryCredential() {
  configSet('authToken', SECRETS.authToken)
  configSet('sttProviderConfigs', {
    ...configGet('sttProviderConfigs'),
    openai: { modelId: 'whisper-1', apiKey: SECRETS.apiKey },
  })
}
const credentials = () => [configGet('authToken'), configGet('sttProviderConfigs').openai?.apiKey]

test('credentials stand in no file of the data folder, the log included, nor in an error', async () => {
  const printed: string[] = []
  for (const stream of [process.stdout, process.stderr]) {
    vi.spyOn(stream, 'write').mockImplementation((text) => Boolean(printed.push(String(text))))
  }
  initLoggerService()
  store({ authToken: SECRETS.authToken, sttProviderConfigs: { openai: { apiKey: SECRETS.apiKey } } })
  await initConfigService()
  const afterLoading = readFileSync(file, 'utf8')
  setEveryCredential()
  await initConfigService()
  expect(credentials()).toEqual(Object.values(SECRETS))

  refuseWrites()
  try {
    configSet('authToken', 'secret-refused')
  } catch (thrown) {
    printed.push(String(thrown))
  }
  vi.restoreAllMocks()
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(files.map((entry) => entry.name)).toContain('main.log')
  const everything = [
    afterLoading,
    ...printed,
    ...files.map((entry) => readFileSync(join(entry.parentPath, entry.name))),
  ]
  expect(everything.join('\n')).not.toContain('secret-')
})

test('without login-bound encryption a credential lasts for the run and is never written', async () => {
  surroundings.isEncryptionAvailable = false
  await initConfigService()
  setEveryCredential()
  expect(credentials()).toEqual(Object.values(SECRETS))
  expect(readFileSync(file, 'utf8')).not.toContain('secret-')
})

test('a credential that cannot be decrypted today is there again tomorrow', async () => {
  await initConfigService()
  setEveryCredential()
  surroundings.isEncryptionAvailable = false
  await initConfigService()
  expect(configGet('authToken')).toBe('')
  configSet('theme', 'dark')
  surroundings.isEncryptionAvailable = true
  await initConfigService()
  expect(credentials()).toEqual(Object.values(SECRETS))
})
