import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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
import { processTree } from './support/processes.ts'

/** What the program costs beside someone who does nothing, with all that watches switched on. */
const SUGGESTION_MS = 20_000
const SETTLE_MS = 5000
const IDLE_MS = 60_000

execFileSync(process.execPath, ['scripts/build.mjs'])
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
  await display.type('And some more')
  await program.popup('suggestion-overlay')
  await pause(SETTLE_MS)
  await measure('under a suggestion', SUGGESTION_MS)
  await until('its end', () => program.output().includes('제안 표시 수명 만료'), 60_000)
  await pause(SETTLE_MS)
  await measure('idle', IDLE_MS)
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

async function measure(state: string, duration: number): Promise<void> {
  const before = new Map(processTree(program.pid).map(({ id, cpuMs }) => [id, cpuMs]))
  const asked = backend.requests.length
  await pause(duration)
  const after = processTree(program.pid)
  const cpuMs = after.reduce((sum, { id, cpuMs }) => sum + cpuMs - (before.get(id) ?? 0), 0)
  const megabytes = after.reduce((sum, process) => sum + process.megabytes, 0)
  console.log(
    `${`all processes, ${state}`.padEnd(40)} ${((cpuMs * 100) / duration).toFixed(2)} % of a core, ` +
      `${Math.round(megabytes)} MB, ${backend.requests.length - asked} requests to the cloud`,
  )
}
