import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause, setImmediate } from 'node:timers/promises'
import { app } from 'electron'
import { openLastingDisplay } from '../e2e/support/lasting-display.ts'
import { closeCurrent, getDatabase, openLocal } from '../src/main/data/database.ts'
import { emptyFocusSnapshot } from '../src/shared/typing/focus-snapshot.ts'
import { extractTerms } from '../src/shared/typing/personal/terms.ts'
import { compare, report } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const PHRASES = 50_000
const SAMPLES = 30 * 400
const KEYS = 20_000

process.env.DISPLAY = await openLastingDisplay({ windowManager: true })
const { getInputTelemetryService } = await import('../src/main/typing/input-telemetry-service.ts')
const { getPersonalGraphService } = await import('../src/main/typing/personal-graph-service.ts')
const { getPersonalNgramIndex } = await import('../src/main/typing/personal-ngram-index.ts')
const { getUiaContextService } = await import('../src/main/screen-context/uia-context-service.ts')
const { initInMemoryConfig } = await import('../src/main/settings/config-service.ts')
const { tellOfInput } = await import('../src/main/system/global-input-hook.ts')

const folder = mkdtempSync(join(tmpdir(), 'vyra-typing-'))
app.setPath('userData', folder)
const write = process.stdout.write.bind(process.stdout)
process.stdout.write = (text: string | Uint8Array) => String(text).startsWith('[') || write(text)
openLocal()
learnMuch()
initInMemoryConfig({ inputTelemetryEnabled: true, inputLearnTypedText: true })

const observer = getInputTelemetryService()
observer.start()
const event = { keycode: 30, time: 0, ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
report(
  'one observed key',
  Array.from({ length: KEYS }, () => timed(() => tellOfInput('keydown', event))),
)

let readAt = 0
const longText = `${sentence(12)}. `.repeat(12_000).slice(0, 1_000_000)
getUiaContextService().getSnapshot = async () => {
  const text = `${longText} ${'word '.repeat(readings.length)}`
  const caretOffset = text.length
  await setImmediate()
  readAt = performance.now()
  return {
    ...emptyFocusSnapshot('', Date.now()),
    available: true,
    isEditable: true,
    textSource: 'value',
    text,
    caretOffset,
  }
}
const readings: number[] = []
observer.on('typed-context', () => readings.push(performance.now() - readAt))
while (readings.length < 20) {
  tellOfInput('keydown', { ...event, keycode: 57 })
  await pause(200)
}
report('one reading of a field of a million characters', readings)
observer.stop()

const prefixes = Array.from({ length: 100 }, () => `${sentence(12)}. ${sentence(5)}`)
let next = 0
await compare({
  [`what ${PHRASES.toLocaleString()} phrases say to a text`]: () =>
    getPersonalGraphService().retrieveContext(prefixes[next++ % prefixes.length] ?? ''),
})

const blocked = [timed(() => getPersonalNgramIndex().model())]
for (let turn = performance.now(); !getPersonalNgramIndex().model(); turn = performance.now()) {
  await setImmediate()
  blocked.push(performance.now() - turn)
}
report('building the n-gram model of a month: one turn of the loop', blocked)

closeCurrent()
rmSync(folder, { recursive: true, force: true })
process.exit(0)

function timed(work: () => unknown): number {
  const startedAt = performance.now()
  work()
  return performance.now() - startedAt
}

function learnMuch(): void {
  const { $client } = getDatabase()
  const phrase = $client.prepare(`INSERT OR IGNORE INTO personal_phrases
    (id, phrase, count, last_used_at, created_at, terms) VALUES (?, ?, ?, ?, 1, ?)`)
  const edge = $client.prepare(`INSERT OR IGNORE INTO phrase_edges
    (id, from_phrase, to_phrase, kind, weight, updated_at) VALUES (?, ?, ?, ?, ?, 1)`)
  const sample = $client.prepare('INSERT INTO typing_samples (id, text, created_at) VALUES (?, ?, ?)')
  $client.transaction(() => {
    let last = sentence(6)
    for (let index = 0; index < PHRASES; index++) {
      const text = sentence(6)
      phrase.run(randomUUID(), text, 1 + (index % 3), Date.now() - index, JSON.stringify(extractTerms(text)))
      edge.run(randomUUID(), last, text, index % 2 ? 'follows' : 'shares_terms', 1 + (index % 5))
      last = text
    }
    for (let index = 0; index < SAMPLES; index++) sample.run(randomUUID(), sentence(12), Date.now() - index)
  })()
}
