import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { startDictation } from '../e2e/support/dictation.ts'
import { buildIfChanged } from './build.mjs'

/** Dictates a recording into a text window and prints what arrived there. */
const [file] = process.argv.slice(2)
if (!file || !existsSync(file)) {
  console.error(file ? `There is no file ${file}` : 'Usage: npm run dictate -- FILE.wav')
  process.exit(2)
}

/** So that an hour's recording takes minutes. */
const SPEED = '10'

let dictation
const stop = async () => {
  await dictation?.stop()
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.once(signal, () => stop().finally(() => process.exit(130)))

try {
  await buildIfChanged()
  dictation = await startDictation(resolve(file), { environment: { MICROPHONE_SPEED: SPEED } })
  await dictation.speak()
  const [outcome, failure] = await dictation.logged(
    /Text inserted|Text insert failed.*|Session cancelled.*|ZaredMode error \[\d+\]: (.*)/,
    3_600_000,
  )
  if (outcome !== 'Text inserted') throw new Error(failure ?? outcome)
  process.stdout.write(`${await dictation.window.text()}\n`)
} catch (failure) {
  console.error(failure.message)
  process.exitCode = 1
} finally {
  await stop()
}
