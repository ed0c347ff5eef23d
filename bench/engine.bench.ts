import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openAccessibleDesktop } from '../e2e/support/accessible-desktop.ts'
import { openDisplay, until } from '../e2e/support/display.ts'
import { withoutLongSilences } from '../speech-engine/silence.ts'
import { writeRandomModel } from '../speech-engine/whisper/random-model.ts'
import { startWhisper } from '../speech-engine/whisper/start-whisper.ts'
import { compare } from './support/figures.ts'

/** What the speech engine adds to a recogniser, and how fast it reads the focused field. */
const folder = mkdtempSync(join(tmpdir(), 'engine-bench-'))
const pcm = Buffer.from(Int16Array.from({ length: 80_000 }, (_, sample) => 3000 * Math.sin(sample / 9)).buffer)

const model = join(folder, 'model.bin')
writeRandomModel(model)
const whisper = await startWhisper(model, { givesWay: false })

const display = await openDisplay()
const desktop = await openAccessibleDesktop(display)
await desktop.openEditor('다음 주 수요일 오후 두 시에 디자인 검토 회의를 잡아 주세요.\n'.repeat(50))
const script = join(folder, 'script.json')
writeFileSync(script, JSON.stringify({ text: 'Hello' }))
const engine = spawn(process.execPath, ['speech-engine/development.ts', '--port', '19500', '--models-dir', folder], {
  env: { ...process.env, ...desktop.environment, SPEECH_ENGINE_SCRIPT: script },
  stdio: ['pipe', 'pipe', 'inherit'],
})
await once(engine.stdout, 'data')
engine.stdout.resume()

const base = 'http://127.0.0.1:19500'
const ask = async (path: string, options?: RequestInit) => (await fetch(base + path, options)).json()
await ask('/load', { method: 'POST', body: JSON.stringify({ model_id: 'tiny' }) })
await ask('/unload', { method: 'POST', body: JSON.stringify({ slot: 'aux' }) })
const form = new FormData()
form.set('audio', new Blob([pcm]), 'audio.pcm')
const request = new Response(form)
const headers = { 'Content-Type': request.headers.get('Content-Type') ?? '' }
const body = await request.arrayBuffer()
await until('the editor', async () => (await ask('/uia/focus')).text)

try {
  await compare({
    'A dictation of 5 s: request and answer': () => ask('/transcribe', { method: 'POST', headers, body }),
  })
  await compare({
    'A dictation of 5 s: to the model’s process and back': () =>
      whisper.transcribe(
        {
          pcm: withoutLongSilences(pcm).pcm,
          language: 'ko',
          languages: [],
          prompt: '',
          threads: 1,
          listensLonger: false,
        },
        new AbortController().signal,
      ),
  })
  await compare({ 'A reading of the focused field': () => ask('/uia/focus') })
} finally {
  whisper.end()
  engine.kill()
  await desktop.stop()
  await display.stop()
  rmSync(folder, { recursive: true })
}
