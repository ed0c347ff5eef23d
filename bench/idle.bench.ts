import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { openAccessibleDesktop } from '../e2e/support/accessible-desktop.ts'
import { openDisplay, until } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { pretendSpeechModel, writeProgram } from '../e2e/support/stand-ins.ts'
import { startBackend } from '../outside/cloud/backend.ts'
import { makeCertificate } from '../outside/cloud/certificate.ts'
import { startModelServer } from '../outside/model-server/server.ts'
import { tell } from './support/figures.ts'

/** What the program costs beside someone who does nothing, with all that watches switched on. */
const IDLE_MS = 60_000
/** What a start leaves to do goes on for a while. */
const SETTLE_MS = 60_000
const TICK_MS = 10

const folder = mkdtempSync(join(tmpdir(), 'vyra-idle-'))
const file = (name: string) => join(folder, name)
pretendSpeechModel(file('data'))
const certificate = makeCertificate()
writeFileSync(file('certificate'), certificate.cert)
writeFileSync(file('engine.json'), '{}')
writeFileSync(file('opened'), '')
// The person's browser, as far as the sign-in needs one.
writeProgram(file('xdg-open'), `printf %s "$1" > ${file('opened')}`)

const backend = await startBackend({ certificate })
const models = await startModelServer()
const display = await openDisplay()
const desktop = await openAccessibleDesktop(display)
const settings = {
  language: 'en',
  onboardingCompleted: true,
  inputTelemetryEnabled: true,
  suggestionEnabled: true,
  typoAutoCorrectEnabled: true,
  ollamaServerUrl: models.url,
}
writeFileSync(file('data/vyra-voice-config.json'), JSON.stringify(settings))
const program = await startProgram({
  dataFolder: file('data'),
  display,
  args: ['--autostart'],
  environment: {
    ...desktop.environment,
    SPEECH_ENGINE_SCRIPT: file('engine.json'),
    SUPABASE_URL: backend.url,
    SUPABASE_ANON_KEY: 'key',
    NODE_EXTRA_CA_CERTS: file('certificate'),
    PATH: [folder, process.env.PATH].join(delimiter),
  },
})
try {
  await until('the program', () => program.output().includes('auto-update initialized'))
  await program.main.evaluate(`desktopApi.cloudSync.signIn({ provider: 'google' })`)
  const address = await until('the browser', () => readFileSync(file('opened'), 'utf8'))
  const page = await backend.accounts.answer('authorize', new URL(address), new Headers(), '')
  await program.startAgain(page.headers.get('location') ?? '')
  await until('the account', () => program.output().includes('Initial sync done'))
  await desktop.openEditor('A few words.')
  await pause(SETTLE_MS)
  const before = processorTime(program.pid)
  await pause(IDLE_MS)
  const share = (processorTime(program.pid) - before) / IDLE_MS
  tell('Idle, with all that watches switched on', `${(100 * share).toFixed(2)} % of a core`)
} catch (failure) {
  console.error(program.output().split('\n').slice(-40).join('\n'))
  throw failure
} finally {
  await program.stop()
  await desktop.stop()
  await display.stop()
  await models.close()
  await backend.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()

/** Milliseconds that a process and all those that it started have worked. */
function processorTime(root: number): number {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((name) => {
      // The name before may hold spaces and brackets.
      const [, parent, ...fields] = read(`/proc/${name}/stat`)
        .replace(/^.*\) /s, '')
        .split(' ')
      return { id: Number(name), parent: Number(parent), time: (Number(fields[9]) + Number(fields[10])) * TICK_MS }
    })
  const timeOf = (id: number): number =>
    processes.reduce(
      (sum, process) => sum + (process.id === id ? process.time : process.parent === id ? timeOf(process.id) : 0),
      0,
    )
  return timeOf(root)
}

/** Empty for one that has just ended. */
function read(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
