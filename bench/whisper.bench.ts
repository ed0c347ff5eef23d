import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeRandomModel } from '../speech-engine/whisper/random-model.ts'
import { startWorker } from '../speech-engine/whisper/worker-process.ts'
import { compare } from './support/figures.ts'

/** How long a sentence of 5 s takes, with models of true size that have learnt nothing, on four threads. */
const folder = mkdtempSync(join(tmpdir(), 'whisper-bench-'))
const words = ' we will meet on the next Friday at half past two to talk about our plan for summer'.split(/(?= )/)
const pcm = Buffer.from(Int16Array.from({ length: 80_000 }, (_, sample) => 3000 * Math.sin(sample / 9)).buffer)
const job = { pcm, language: 'en', languages: [], prompt: '', threads: 4, listensLonger: false }
const windows = join(import.meta.dirname, '../dist/whisper/win32-x64/whisper-worker.exe')

Object.assign(process.env, { WINEPREFIX: join(folder, 'wine'), WINEDEBUG: '-all', WINEDLLOVERRIDES: 'mscoree,mshtml=' })
const systems: Record<string, string[]> = { Linux: [] }
if (existsSync(windows)) {
  execFileSync('wineboot', ['--init'], { stdio: 'ignore' })
  systems['Windows (Wine)'] = ['wine', windows]
} else {
  console.log('Not measured as a Windows program: node scripts/build-whisper.mjs win32-x64 builds it')
}

try {
  for (const [name, width, layers] of [
    ['tiny', 384, 4],
    ['small', 768, 12],
  ] as const) {
    const model = join(folder, `${name}.bin`)
    writeRandomModel(model, { words, width, layers })
    for (const [system, command] of Object.entries(systems)) {
      const whisper = await startWorker(model, { givesWay: false }, command)
      const hear = () => whisper.transcribe(job, new AbortController().signal)
      await compare({ [`5 s of speech, ${name}, ${system}`]: hear }, { rounds: 5 })
      const busy = Array.from({ length: 4 }, () => spawn(process.execPath, ['-e', 'for (;;);']))
      await compare({ [`5 s of speech, ${name}, ${system}, beside four busy processes`]: hear }, { rounds: 5 })
      for (const process of busy) process.kill()
      whisper.end()
    }
  }
} finally {
  if (systems['Windows (Wine)']) execFileSync('wineserver', ['-k'])
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
