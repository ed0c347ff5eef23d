import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import german from '../src/locales/de.json'
import english from '../src/locales/en.json'
import korean from '../src/locales/ko.json'
import { errorText } from '../src/shared/errors/explain-error.ts'
import { reasonOf, type SerializedError } from '../src/shared/errors.ts'
import { resolveTranslationWithFallback } from '../src/shared/texts/lookup.ts'
import type { TextKey, Translate } from '../src/shared/texts/text-key.ts'
import { until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { pretendSpeechModel, SPEECH } from './support/stand-ins.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-failures-'))
const dataFolder = join(folder, 'data')
const scriptFile = join(folder, 'engine.json')
const NOBODY = 'http://127.0.0.1:1'
const webServer = createServer((_, response) => void response.end('<html>Welcome</html>')).listen(0, '127.0.0.1')
const pageUrl = () => `http://127.0.0.1:${(webServer.address() as AddressInfo).port}`
const CATALOGS = { ko: korean, en: english, de: german }

let models: ModelServer
let program: Program

beforeAll(async () => {
  models = await startModelServer()
  pretendSpeechModel(dataFolder)
  hear()
  program = await startProgram({
    dataFolder,
    settings: { language: 'en', ollamaServerUrl: models.url, onlineApiUrl: models.url },
    environment: { MICROPHONE_WAV: join(folder, 'unplugged.wav'), SPEECH_ENGINE_SCRIPT: scriptFile },
  })
})
afterAll(async () => {
  await program?.stop()
  await models?.close()
  webServer.close()
  removeFolder(folder)
})

const hear = (script: EngineScript = {}) => writeScript(scriptFile, { text: 'Hello', ...script })
const file = (name: string, content: string) => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}

/** As the main window's pages ask. */
function request(member: string, argument?: unknown): Promise<{ data?: unknown; error?: SerializedError }> {
  return program.main.evaluate(`desktopApi.${member}(${JSON.stringify(argument) ?? ''})`)
}
async function failureOf(member: string, argument?: unknown): Promise<SerializedError> {
  const { error } = await request(member, argument)
  if (!error) throw new Error(`${member} did not fail`)
  return error
}
const set = (key: string, value: unknown) => request('config.set', { key, value })
async function whileSet(key: string, value: unknown, otherwise: unknown, work: () => Promise<SerializedError>) {
  await set(key, value)
  const failure = await work()
  await set(key, otherwise)
  return failure
}

const refine = () => failureOf('llm.process', { text: 'Hello', action: 'refine' })
const refuse = (path: string, status: number, error: string) =>
  models.plan(path, { status, reply: JSON.stringify({ error }) })
async function refusedByModel(status: number, error: string) {
  refuse('/api/chat', status, error)
  return refine()
}
async function whileHearing(script: EngineScript, work: () => Promise<SerializedError>) {
  hear(script)
  const failure = await work()
  hear()
  return failure
}
const transcribe = (filePath: string) => failureOf('fileTranscription.start', { filePath })
async function tryKey(baseUrl: string, status?: number) {
  if (status) refuse('/audio/transcriptions', status, 'No')
  const { data } = await request('stt.testConnection', { provider: 'openai', apiKey: 'sk-secret', baseUrl })
  return data as SerializedError
}
const account = { email: 'ann@example.com', password: 'secret' }

const FAILURES: [name: string, force: () => Promise<SerializedError>, tells: TextKey][] = [
  [
    'a model server that is off',
    () =>
      whileSet('ollamaServerUrl', NOBODY, models.url, async () => {
        await request('llm.checkConnection')
        return refine()
      }),
    'error.modelServerOff',
  ],
  [
    'a model server that answers 500',
    async () => {
      await request('llm.checkConnection')
      return refusedByModel(500, 'internal error')
    },
    'error.modelFailed',
  ],
  ['a missing model', () => refusedByModel(404, "model 'x' not found"), 'error.namedModelMissing'],
  ['too little memory', () => refusedByModel(500, 'model requires more system memory'), 'error.modelMemory'],
  [
    'a download of no such model',
    () => {
      refuse('/api/pull', 500, 'pull model manifest: file does not exist')
      return failureOf('llm.pullModel', { modelId: 'nonsense' })
    },
    'error.modelUnknown',
  ],
  [
    'a web page where the model server should be',
    () => whileSet('ollamaServerUrl', pageUrl(), models.url, () => failureOf('llm.pullModel', { modelId: 'gemma' })),
    'error.download',
  ],
  [
    'a model server without internet',
    () => {
      refuse('/api/pull', 500, 'dial tcp: lookup registry: no such host')
      return failureOf('llm.pullModel', { modelId: 'gemma' })
    },
    'error.offline',
  ],
  [
    'a server that is down',
    () => whileSet('onlineApiUrl', NOBODY, models.url, () => failureOf('onlineAuth.login', account)),
    'onboarding.auth.unreachable',
  ],
  [
    'a wrong password',
    () => {
      refuse('/api/auth/login', 401, 'Bad credentials')
      return failureOf('onlineAuth.login', account)
    },
    'onboarding.auth.failed',
  ],
  [
    'an address with an account',
    () => {
      refuse('/api/auth/register', 409, 'Conflict')
      return failureOf('onlineAuth.register', account)
    },
    'onboarding.auth.taken',
  ],
  [
    'an expired sign-in',
    () =>
      whileSet('llmBackend', 'online', 'local', async () => {
        await set('authToken', 'old')
        refuse('/api/llm/generate', 401, 'Expired')
        return refine()
      }),
    'error.signIn',
  ],
  ['a refused key', () => tryKey(models.url, 401), 'error.apiKey'],
  ['a used-up plan', () => tryKey(models.url, 429), 'error.quota'],
  ['no network', () => tryKey('http://speech.invalid'), 'error.offline'],
  ['an empty file', () => transcribe(file('empty.wav', '')), 'error.soundFile'],
  ['an unreadable file', () => transcribe(file('damaged.mp3', 'x'.repeat(5000))), 'error.soundFile'],
  ['a file of another kind', () => transcribe(file('table.xyz', 'x')), 'error.fileFormat'],
  ['a file without an extension', () => transcribe(file('notes', 'x')), 'error.fileFormat'],
  ['a file that is gone', () => transcribe(join(folder, 'gone.wav')), 'error.fileMissing'],
  [
    'a second file meanwhile',
    () =>
      whileHearing({ faults: [{ path: '/transcribe', kind: 'slow', until: join(folder, 'go-on') }] }, async () => {
        const first = request('fileTranscription.start', { filePath: SPEECH })
        const failure = await transcribe(SPEECH)
        file('go-on', '')
        await first
        return failure
      }),
    'error.inUse',
  ],
  [
    'a recording of silence',
    () => whileHearing({ text: '' }, () => failureOf('meetingMode.importRecording', { filePath: SPEECH })),
    'meetings.failure.nothingSaid',
  ],
  [
    'a dead speech engine',
    () => whileHearing({ faults: [{ path: '/transcribe', kind: 'crash', stays: true }] }, () => transcribe(SPEECH)),
    'zared.error.transcription',
  ],
  [
    'a speech model that does not arrive',
    () =>
      whileHearing({ faults: [{ path: '/download', kind: 'refuse', stays: true }] }, () =>
        failureOf('stt.downloadModel', { modelId: 'tiny' }),
      ),
    'error.download',
  ],
  [
    'an engine that can’t be installed',
    () => failureOf('runtime.ensure', { component: 'sidecar' }),
    'zared.error.engineMissing',
  ],
  ['no microphone', () => failureOf('meetingMode.startRecording', {}), 'zared.error.micOpen'],
  [
    'a full disk',
    () => {
      symlinkSync('/dev/full', join(dataFolder, 'vyra-voice-config.json.tmp'))
      return failureOf('config.set', { key: 'theme', value: 'dark' })
    },
    'error.diskFull',
  ],
  [
    'records that another program holds',
    async () => {
      const { data } = await request('meetingMode.importRecording', { filePath: SPEECH })
      const { id: sessionId } = data as { id: string }
      const other = new DatabaseSync(join(dataFolder, 'users/_local/vyra.db'))
      other.exec('BEGIN EXCLUSIVE')
      const failure = await failureOf('meetingMode.updateTitle', { sessionId, title: 'x' })
      other.close()
      return failure
    },
    'error.dataBusy',
  ],
  [
    'a document that is gone',
    () => failureOf('rag.addDocument', { filePath: join(folder, 'gone.pdf') }),
    'error.fileMissing',
  ],
  [
    'a document without text',
    () => failureOf('rag.addDocument', { filePath: file('blank.txt', ' ') }),
    'knowledge.error.tooShort',
  ],
  [
    'a document of another kind',
    () => failureOf('rag.addDocument', { filePath: file('sheet.xls', 'x') }),
    'knowledge.error.format',
  ],
  ['a question without documents', () => failureOf('rag.query', { query: 'Where?' }), 'knowledge.error.noDocuments'],
  [
    'a word that is there already',
    async () => {
      await request('dictionary.add', { word: 'Vyra' })
      return failureOf('dictionary.add', { word: 'Vyra' })
    },
    'mobile.dictionary.error.duplicate',
  ],
  [
    'a dictionary that is none',
    () => failureOf('dictionary.import', { filePath: file('words.json', '{'), format: 'json' }),
    'error.dictionaryFile',
  ],
  [
    'a command without a name',
    () => failureOf('instruction.create', { name: '', description: '', prompt: 'x' }),
    'mobile.commands.syncError.validation',
  ],
  ['a deleted meeting', () => failureOf('meetingMode.updateTitle', { sessionId: 'gone', title: 'x' }), 'error.gone'],
  ['a deleted form', () => failureOf('dictationTemplate.startSession', { templateId: 'gone' }), 'error.gone'],
  ['a voice service without an account', () => failureOf('zaredConversation.getRealtimeToken', {}), 'error.signIn'],
  ['a sync without an account', () => failureOf('cloudSync.pushAll'), 'cloudSync.error.signedOut'],
]

/** One sentence is enough where it says what is possible, or where nothing is. */
const SAYS_ALL: TextKey[] = [
  'knowledge.error.format',
  'knowledge.error.tooShort',
  'mobile.commands.syncError.validation',
  'mobile.dictionary.error.duplicate',
]
/** Paths, addresses, codes, stacks, unfilled slots and names of errors. */
const FOR_THE_LOG =
  /[\w.]\/\w|\w:\\|https?:|\bHTTP\b|\b[A-Z]+_[A-Z]|\bE[A-Z]{4,}\b|\bat \S+:\d|\{\{|\w+Error\b|sk-secret/

test.each(FAILURES)('%s is told in Korean, English and German, with what to do', async (_name, force, key) => {
  const failure = await force()
  expect(reasonOf(failure)?.key).toBe(key)
  for (const [locale, catalog] of Object.entries(CATALOGS)) {
    const t: Translate = (name, values) => resolveTranslationWithFallback(name, catalog, undefined, undefined, values)
    const text = errorText(failure, t)
    expect(text).not.toMatch(FOR_THE_LOG)
    expect(/\p{Script=Hangul}/u.test(text)).toBe(locale === 'ko')
    if (!SAYS_ALL.includes(key)) expect(text).toMatch(/\.\s.+\.$/)
  }
})

test('the windows show it in the language that is set', async () => {
  const { main } = program
  for (const [locale, catalog] of Object.entries(CATALOGS)) {
    await set('language', locale)
    await transcribe(join(folder, 'empty.wav'))
    await main.getByText(`${catalog['error.soundFile']} ${catalog['error.soundFile.next']}`).last().waitFor()
    await main.getByRole('button', { name: catalog['fileTranscription.retry'], exact: true }).click()
    await main.getByText(catalog['fileTranscription.dropZone']).waitFor()

    await failureOf('caption.start', { audioSource: 'mic' })
    await main
      .getByRole('alert')
      .getByText(catalog['zared.error.micOpen'].split('.')[0] ?? '')
      .waitFor()
    const tip = await program.popup('recording-tip')
    await until('the tip', async () => (await tip.textContent('body'))?.includes(catalog['zared.error.micOpen']))
  }
})

test('a page that stays open follows the language', async () => {
  const { main } = program
  await set('language', 'en')
  await main.getByRole('button', { name: english['nav.aiChat'], exact: true }).click()
  for (const [locale, catalog] of Object.entries({ en: english, ko: korean })) {
    await set('language', locale)
    await request('zaredConversation.startSession')
    const told = `${catalog['conversation.error.phase.stt']}: ${catalog['zared.error.micOpen']}`
    await until('the notice', async () => (await main.textContent('body'))?.includes(told))
    await request('zaredConversation.stopSession')
  }
})
