import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { startDictation } from '../e2e/support/dictation.ts'
import { prepareWhisper } from './build-whisper.mjs'
import { prepareElectron } from './real-electron/electron.mjs'
import { prepareProgram } from './real-electron/program.mjs'

/** Dictates a recording into a text window and prints what arrived there. */
const [name] = process.argv.slice(2)
// npm runs this in the program's folder, wherever it was called.
const file = resolve(process.env.INIT_CWD ?? '.', name ?? '')
if (!name || !existsSync(file)) {
  console.error(name ? `There is no file ${file}` : 'Usage: npm run dictate -- FILE.wav')
  process.exit(2)
}

/** So that an hour's recording takes minutes. */
const SPEED = '10'

/** The models that the user has downloaded already, and the best of them. */
const ownModels = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'vyra-voice', 'whisper-models')
const sttModelId = ['large-v3-turbo', 'large-v3', 'medium', 'small', 'base', 'tiny'].find((id) =>
  existsSync(join(ownModels, id, 'model.bin')),
)
const noModels = mkdtempSync(join(tmpdir(), 'vyra-models-'))

let dictation
const stop = async () => {
  await dictation?.stop()
  rmSync(noModels, { recursive: true, force: true })
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.once(signal, () => stop().finally(() => process.exit(130)))

try {
  await Promise.all([prepareElectron().then(() => prepareProgram()), prepareWhisper()])
  dictation = await startDictation(file, {
    models: sttModelId ? ownModels : noModels,
    // English is understood in any case.
    settings: { language: 'ko', ...(sttModelId && { sttModelId }) },
    environment: { MICROPHONE_SPEED: SPEED },
  })
  await dictation.speak()
  const [outcome] = await dictation.logged(
    /Text inserted|Text insert failed.*|Session cancelled.*|ZaredMode error.*/,
    3_600_000,
  )
  if (outcome !== 'Text inserted') throw new Error(outcome)
  const [, recogniser] = /Recognised by (.+)/.exec(dictation.program.output()) ?? []
  console.error(`Recognised by ${recogniser}`)
  process.stdout.write(`${await dictation.window.text()}\n`)
} catch (failure) {
  console.error(failure.message)
  process.exitCode = 1
} finally {
  await stop()
}
