import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { callsOf } from '../../../desktop-stand-in/steering.ts'
import { type Backend, startBackend } from '../../../outside/cloud/backend.ts'
import { makeCertificate } from '../../../outside/cloud/certificate.ts'
import { getCurrentUserId, getDatabase, LOCAL_USER_ID, openForUser } from '../data/database.ts'
import { connectSyncQueue } from '../data/sync-queue.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getMemoService } from '../records/memo-service.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { cloudBackend } from './backend-config.ts'
import { CloudSyncService } from './cloud-sync-service.ts'

const folder = dataFolderPerTest()
const certificate = makeCertificate()
let backend: Backend
let service: CloudSyncService
const started: CloudSyncService[] = []
let told: unknown[]

beforeAll(async () => {
  setDefaultCACertificates([...getCACertificates(), certificate.cert])
  backend = await startBackend({ certificate })
  Object.assign(cloudBackend, { url: backend.url, publishableKey: 'key' })
})
afterAll(() => backend.stop())

beforeEach(async () => {
  backend.fault = undefined
  backend.accounts.accessSeconds = 3600
  backend.requests.length = 0
  await backend.database.query('truncate auth.users cascade')
  initInMemoryConfig()
})
// One that is left signed in renews its tokens during a later test, and may then close that test's database.
afterEach(async () => {
  for (const each of started.splice(0)) await each.signOut()
})

/** As after a start of the program. */
async function start(): Promise<void> {
  service = new CloudSyncService()
  started.push(service)
  told = []
  service.on('auth-changed', ({ user }) => told.push(user?.email ?? null))
  service.on('sync-error', ({ error }) => told.push(error))
  connectSyncQueue({
    pushOne: (entity, id) => service.pushOne(entity, id),
    pushDelete: (entity, id) => service.pushDelete(entity, id),
  })
  const userId = service.peekStoredAccountUserId()
  if (userId) openForUser(userId)
  await service.init()
}

/** What the browser does: it is sent back to the program with a code. */
async function signIn(email: string): Promise<string> {
  backend.accounts.browserUser = email
  await service.startSignIn('google')
  const [address] = callsOf('shell.openExternal').at(-1) as [string]
  const page = await fetch(address, { redirect: 'manual' })
  const code = new URL(page.headers.get('location') ?? '').searchParams.get('code') ?? ''
  await service.handleAuthCallback(code)
  return code
}

/** The client waits long between its tries. */
async function hurrying(work: () => Promise<unknown>): Promise<void> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
  const hurry = setInterval(() => vi.advanceTimersByTime(2000), 10)
  try {
    await work()
  } finally {
    clearInterval(hurry)
    vi.useRealTimers()
  }
}

/** While time is hurried, a limit would be over before a busy machine has done anything. */
async function eventually(check: () => Promise<boolean>): Promise<void> {
  while (!(await check())) await nextTurn()
}
const isOnServer = async (text: string) => (await onServer()).some((entry) => entry.text === text)

const dictate = (originalText: string) => getHistoryService().create({ originalText, duration: 1 })
const onServer = () =>
  backend.database.query(
    'select email, original_text as text from history join auth.users on auth.users.id = user_id order by email, text',
  )
const synced = () => vi.waitFor(() => expect(service.getState()).toMatchObject({ syncing: false, pendingChanges: 0 }))

test('signed out, nothing is asked of the server and nothing waits for it', async () => {
  await start()
  dictate('mine')
  expect(service.getState()).toMatchObject({ authenticated: false, pendingChanges: 0 })
  await expect(service.pushAll()).rejects.toThrow('로그인이 필요합니다')
  expect(backend.requests).toEqual([])
})

test('an account takes what was made before, and no other account ever gets it', async () => {
  await start()
  dictate('before anyone')
  const code = await signIn('ann@example.com')
  expect(told).toEqual([null, 'ann@example.com'])
  await expect(service.handleAuthCallback(code)).rejects.toThrow('no sign-in was started')
  writeFileSync(folder.path('ann.wav'), 'RIFF')
  const audioLocalPath = folder.path('ann.wav')
  const { id } = getHistoryService().create({ originalText: 'by Ann', duration: 1, audioLocalPath })
  await service.pushAll()
  await synced()
  const recording = await fetch((await service.backend.createHistoryAudioUrl(id)) ?? '')
  expect(await recording.text()).toBe('RIFF')
  await service.signOut()
  expect(getCurrentUserId()).toBe(LOCAL_USER_ID)
  dictate('after Ann')

  await signIn('bob@example.com')
  dictate('by Bob')
  await service.pushAll()
  await synced()
  expect(await onServer()).toEqual([
    { email: 'ann@example.com', text: 'before anyone' },
    { email: 'ann@example.com', text: 'by Ann' },
    { email: 'bob@example.com', text: 'by Bob' },
  ])
  expect(getHistoryService().getAll().entries).toHaveLength(1)

  await service.signOut()
  await signIn('ann@example.com')
  await vi.waitFor(async () => expect(await onServer()).toContainEqual({ email: 'ann@example.com', text: 'after Ann' }))
})

test('while rows from before the sign-in are copied, nothing is compared with the server and a sign-out waits for none', async () => {
  await start()
  getDatabase().$client.exec(`INSERT INTO history (id, original_text, duration, created_at, updated_at)
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
    SELECT i, 'the record with the number ' || i * 7919, 1, 1, 1 FROM n`)
  const copied = () => getDatabase().$client.prepare('SELECT count(*) FROM history').pluck().get() as number
  await signIn('ann@example.com')
  expect(service.getState().syncing).toBe(true)
  await service.signOut()
  await signIn('ann@example.com')
  expect(copied()).toBeLessThan(5000)
  backend.requests.length = 0
  const pulled = service.pullAll()
  while (copied() < 5000) await nextTurn()
  expect(backend.requests).toEqual([])
  await pulled
})

test('a silent server holds no sign-out up, and what is written meanwhile waits for the next sign-in', async () => {
  await start()
  await signIn('ann@example.com')
  await synced()
  backend.fault = () => ({ delayMs: 600_000 })
  await hurrying(async () => {
    const leaving = service.signOut()
    while (service.isAuthenticated()) await nextTurn()
    dictate('on the way out')
    await leaving
  })
  backend.fault = undefined
  await signIn('ann@example.com')
  await vi.waitFor(async () => expect(await onServer()).toEqual([{ email: 'ann@example.com', text: 'on the way out' }]))
})

test('a session outlives the program, encrypted, and its changes wait for a dead network', async () => {
  await start()
  await signIn('ann@example.com')
  await synced()
  const file = readFileSync(folder.path('cloud-sync.token'))
  expect(file.includes('"rt"')).toBe(false)

  // The program ends without a word to the server.
  backend.fault = () => ({ status: 503 })
  await hurrying(async () => {
    await start()
    expect(told).toEqual([expect.stringContaining('Could not reach the sync server'), null])
    dictate('offline')
    expect(service.getState()).toMatchObject({ authenticated: false, trouble: 'offline' })
    backend.fault = undefined
    await eventually(async () => service.isAuthenticated())
  })
  await synced()
  expect(service.getState().trouble).toBeNull()
  expect(await onServer()).toEqual([{ email: 'ann@example.com', text: 'offline' }])
})

test('what another device wrote while the connection was lost is here as soon as there is one again', async () => {
  await start()
  await signIn('ann@example.com')
  await synced()
  backend.fault = () => ({ cut: 'before' })
  backend.dropSockets()
  await backend.database.query(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), id, 'written elsewhere', 'dictation', 'completed' from auth.users`)
  backend.fault = undefined
  const texts = getDatabase().$client.prepare('select original_text from history').pluck()
  await vi.waitFor(() => expect(texts.all()).toEqual(['written elsewhere']), 20_000)
})

test.each([
  ['a web page', () => new Response('Welcome to the hotel', { headers: { 'Content-Type': 'text/html' } })],
  ['an empty refusal', () => new Response(null, { status: 404 })],
  ['nothing', () => new Response()],
])('what is said where a network answers with %s in the server’s place is sent later', async (_, stranger) => {
  await start()
  await signIn('ann@example.com')
  await synced()
  backend.fault = () => ({ stranger })
  dictate('in the hotel')
  await service.pushAll()
  expect(service.getState()).toMatchObject({ authenticated: true, pendingChanges: 1 })
  backend.fault = undefined
  await service.pushAll()
  expect(await isOnServer('in the hotel')).toBe(true)
})

test('a session that the server ended is over here as well', async () => {
  await start()
  await signIn('ann@example.com')
  await synced()
  await backend.accounts.endSessions('ann@example.com')
  await start()
  expect(told).toEqual([expect.stringContaining('Sign-in session expired'), null])
  expect(service.getState().trouble).toBe('expired')
  expect(getCurrentUserId()).toBe(LOCAL_USER_ID)
  expect(existsSync(folder.path('cloud-sync.token'))).toBe(false)
})

test('a session that ends during a meeting cuts nothing of it off', async () => {
  await start()
  backend.accounts.accessSeconds = 1
  await signIn('ann@example.com')
  const meetings = getMeetingModeService()
  const isRecording = vi.spyOn(meetings, 'isMeetingModeActive').mockReturnValue(true)
  onTestFinished(() => isRecording.mockRestore())
  await backend.accounts.endSessions('ann@example.com')
  await vi.waitFor(() => expect(service.pullAll()).rejects.toThrow(), 5000)
  meetings.emit('state-changed', 'processing')
  await nextTurn()
  expect(getCurrentUserId()).not.toBe(LOCAL_USER_ID)
  isRecording.mockReturnValue(false)
  meetings.emit('state-changed', 'idle')
  await vi.waitFor(() => expect(service.getState()).toMatchObject({ authenticated: false, trouble: 'expired' }))
})

test('a session that can’t be renewed for now reads nothing as a stranger', async () => {
  await start()
  backend.accounts.accessSeconds = 1
  await signIn('ann@example.com')
  getMemoService().addTag(dictate('tagged').id, 'work')
  await service.pushAll()
  // Without an error, as a backend may have it.
  await backend.database.query('grant select on all tables in schema public to anon')
  backend.fault = ({ path }) => (path.includes('/auth/') ? { status: 503 } : undefined)
  await hurrying(() => expect(service.pullAll()).rejects.toThrow())
  backend.accounts.accessSeconds = 3600
  expect(getMemoService().getAllTags()).toEqual([{ tag: 'work', count: 1 }])
})

test('only the sign-in service’s own refusal ends a session', async () => {
  await start()
  backend.accounts.accessSeconds = 1
  await signIn('ann@example.com')
  backend.accounts.accessSeconds = 3600
  for (const status of [429, 408, 403, 502]) {
    backend.fault = ({ path }) => (path.includes('/auth/') ? { status } : undefined)
    const isRefused = () =>
      service.pullAll().then(
        () => false,
        (thrown) => String(thrown).includes(` ${status}`),
      )
    await hurrying(() => eventually(isRefused))
  }
  backend.fault = undefined
  dictate('during all that')
  const isSent = async () => {
    await service.pushAll().catch(() => {})
    return isOnServer('during all that')
  }
  await hurrying(() => eventually(isSent))
  expect(told).toEqual(expect.not.arrayContaining([expect.stringContaining('ended')]))
  expect(service.isAuthenticated()).toBe(true)
})

test.each([9, -9])('a clock that is %i hours off renews no token too early or too late', async (hours) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(Date.now() + hours * 3_600_000)
  await start()
  await signIn('ann@example.com')
  for (let run = 0; run < 5; run++) await service.pullAll()
  expect(backend.requests.filter(({ path }) => path.endsWith('/token'))).toHaveLength(1)
  // It is set right, as every operating system does it after a while.
  vi.setSystemTime(Date.now() - hours * 3_600_000)
  for (let run = 0; run < 5; run++) expect((await service.pullAll()).errors).toEqual([])
  expect(backend.requests.filter(({ path }) => path.endsWith('/token')).length).toBeLessThan(3)
})

test('no link signs anyone in without a sign-in that was started here', async () => {
  await start()
  const { access_token: accessToken, refresh_token: refreshToken } = await backend.accounts.signIn('eve@example.com')
  await expect(service.handleAuthCallback('any')).rejects.toThrow('no sign-in was started')
  await service.startSignIn('google')
  await expect(service.handleAuthTokens({ accessToken, refreshToken })).rejects.toThrow('not accepted')
  await expect(service.handleAuthCallback('a code of another client')).rejects.toThrow('세션 교환 실패')
  expect(service.isAuthenticated()).toBe(false)
})

test('settings follow the account to the next computer and are not sent back', async () => {
  await start()
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  configSet('activeInstructionId', id)
  await signIn('ann@example.com')
  await synced()
  expect(configGet('activeInstructionId')).toBe(id)
  await backend.database.query("update user_settings set theme_mode = 'dark', revision = 7")
  await service.pullAll()
  expect(configGet('theme')).toBe('dark')
  expect(service.getState().pendingChanges).toBe(0)
})
