import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type ReleaseFeed, startReleaseFeed } from '../outside/release-feed/feed.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { installProgram, publishWith } from './support/installed.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'

const root = join(import.meta.dirname, '..')
const folder = mkdtempSync(join(tmpdir(), '새 폴더 vyra-installed-'))
const system = `${process.platform}-${process.arch}`
const models = join(folder, 'models')

let feed: ReleaseFeed
let installed: string
let dictation: Dictation | undefined

beforeAll(async () => {
  makeComponents()
  installed = installProgram(folder)
  mkdirSync(models)
  feed = await startReleaseFeed()
})
afterEach(async () => {
  await dictation?.stop()
  dictation = undefined
})
afterAll(() => {
  feed?.stop()
  removeFolder(folder)
})

const environment = { MICROPHONE_SPEED: '3', SUPABASE_URL: 'http://127.0.0.1:1', SUPABASE_ANON_KEY: 'key' }
const makeComponents = (...feed: string[]) =>
  execFileSync(process.execPath, [join(root, 'scripts/make-components.mjs'), system, ...feed], { stdio: 'pipe' })

const start = (options: { startsEngine: boolean }) =>
  startDictation(SPEECH, {
    program: installed,
    models,
    environment,
    ...options,
  })

async function hearsSpeechAndFiles({ window, speak, logged, program }: Dictation) {
  await speak()
  await logged(/Recognised by Whisper built-in/)
  await until('the words', async () => /in front of the museum/.test(await window.text()))
  const heard = await program.main.evaluate(`desktopApi.fileTranscription.start({ filePath: '${SPEECH}' })`)
  expect(heard).toMatchObject({ success: true, data: { fullText: expect.stringContaining('in front of the museum') } })
}

test('a program that has just been installed hears speech and reads sound files and PDFs, without any feed', async () => {
  dictation = await start({ startsEngine: true })
  expect(dictation.program.output()).toContain('Sidecar 시작(bundled)')
  await hearsSpeechAndFiles(dictation)
  expect(dictation.program.output()).toContain(join(installed, '../resources/ffmpeg/ffmpeg'))

  // Its letters are known only by tables that the package brings.
  const filePath = join(root, 'src/main/knowledge/testing/named-font.pdf')
  const document = await dictation.program.main.evaluate(`desktopApi.rag.addDocument({ filePath: '${filePath}' })`)
  expect(document).toMatchObject({ success: true, data: { chunkCount: 1 } })

  // The library for this is loaded only now. The server's address is no safe one, and no browser opens.
  const signIn = await dictation.program.main.evaluate(`desktopApi.cloudSync.signIn({ provider: 'google' })`)
  expect(signIn).toMatchObject({ error: { message: 'OAuth URL is not an https URL' } })
})

test('without its engine and a feed it offers no download, and says what helps', async () => {
  for (const component of ['sidecar', 'ffmpeg']) rmSync(join(installed, '../resources', component), { recursive: true })
  dictation = await start({ startsEngine: false })
  const { main } = dictation.program
  await expect(dictation.speak()).rejects.toThrow('The local speech engine is missing')
  await main.evaluate(`dispatchEvent(new CustomEvent('vyra:open-settings', { detail: { tab: 'stt' } }))`)
  const settings = main.getByRole('tabpanel')
  await settings.getByText(/^Speech recognition is missing/).waitFor()
  expect(await settings.getByRole('button', { name: /download|install/i }).count()).toBe(0)
})

test('without its engine it gets one from the feed', async () => {
  makeComponents(feed.url.replace('/latest', '/runtime-latest'))
  const upload = join(root, 'dist/components', system, 'runtime-latest')
  for (const name of readdirSync(upload)) feed.files.set(`/runtime-latest/${name}`, readFileSync(join(upload, name)))
  publishWith({ updateFeed: feed.url, updateSigningKey: feed.publicKeyPem }, installed)

  dictation = await start({ startsEngine: true })
  await hearsSpeechAndFiles(dictation)
  expect(dictation.program.output()).toContain('Sidecar 시작(provisioned)')
  expect(dictation.program.output()).toContain('런타임 설치 완료: ffmpeg')
})
