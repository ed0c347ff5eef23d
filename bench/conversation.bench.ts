import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { startDictation } from '../e2e/support/dictation.ts'
import { until } from '../e2e/support/display.ts'
import { SPEECH, writeProgram } from '../e2e/support/stand-ins.ts'
import { startModelServer } from '../outside/model-server/server.ts'
import { writeScript } from '../speech-engine/script.ts'
import { report } from './support/figures.ts'

/**
 * What someone waits for who talks with the program: from the press that ends their question to the
 * start of the voice, without the recogniser's own time. The language model answers at once.
 */
const ROUNDS = 20
execFileSync(process.execPath, [fileURLToPath(new URL('../scripts/build.mjs', import.meta.url))])
const folder = mkdtempSync(join(tmpdir(), 'vyra-bench-'))
const inFolder = (name: string) => join(folder, name)
writeScript(inFolder('engine.json'), { text: 'How late is it?' })
writeFileSync(inFolder('times'), '')
writeProgram(inFolder('espeak-ng'), `date +%s%3N >> ${inFolder('times')}`)
const models = await startModelServer()
const { program, logged, stop } = await startDictation(SPEECH, {
  settings: { sttModelId: 'tiny', ollamaServerUrl: models.url },
  environment: {
    SPEECH_ENGINE_SCRIPT: inFolder('engine.json'),
    PATH: [folder, process.env.PATH].join(delimiter),
  },
})
const waits: number[] = []
try {
  const { main } = program
  await main.getByRole('button', { name: 'AI chat' }).click()
  await main.getByRole('button', { name: 'Start conversation' }).click()
  // It may have been ready before anybody asked for it.
  await until('the recogniser', () => program.output().includes('STT 초기화 완료'))
  for (let round = -3; round < ROUNDS; round++) {
    const finish = main.getByRole('button', { name: 'Stop talking and send' })
    await finish.waitFor()
    await pause(700)
    const pressed = await finish.evaluate((button: HTMLElement) => {
      const now = Date.now()
      button.click()
      return now
    })
    const [, recogniser] = await logged(/전사 완료: \d+ characters, (\d+)ms/)
    const times = () => readFileSync(inFolder('times'), 'utf8').trim().split('\n').filter(Boolean)
    const spoken = await until('the voice', () => times()[round + 3])
    if (round >= 0) waits.push(Number(spoken) - pressed - Number(recogniser))
  }
} catch (failure) {
  console.error(program.output().split('\n').slice(-40).join('\n'))
  throw failure
} finally {
  await stop()
  await models.close()
  rmSync(folder, { recursive: true, force: true })
}
report('From the end of a question to the voice, without the recogniser', waits)
