import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const HOUR_BYTES = 3600 * 32_000
const PREVIEW_BYTES = 7.5 * 32_000

const folder = mkdtempSync(join(tmpdir(), 'speech-bench-'))
const model = join(folder, 'whisper-models', 'tiny')
mkdirSync(model, { recursive: true })
writeFileSync(join(model, 'model.bin'), '')
/** The engine's stand-in answers at once, so that all the time that passes is the program's own. */
process.env.SPEECH_ENGINE_SCRIPT = join(folder, 'script.json')
writeFileSync(process.env.SPEECH_ENGINE_SCRIPT, JSON.stringify({ text: 'Hello' }))
process.env.MICROPHONE_WAV = join(folder, 'microphone.wav')
process.env.MICROPHONE_SPEED = '360'

const { app } = await import('electron')
app.setPath('userData', folder)
const { initInMemoryConfig } = await import('../src/main/settings/config-service.ts')
const { AudioCaptureService } = await import('../src/main/audio/audio-capture-service.ts')
const { LocalSTTService } = await import('../src/main/speech-engine/local-stt-service.ts')
const { SidecarSupervisor } = await import('../src/main/speech-engine/sidecar-supervisor.ts')
const { pcmToWav } = await import('../src/main/audio/wav.ts')
const { RecordedAudio } = await import('../src/main/dictation/session-run.ts')
writeFileSync(process.env.MICROPHONE_WAV, pcmToWav(Buffer.alloc(32_000, 1)))
initInMemoryConfig({ sttModelId: 'tiny' })

const lines: string[] = []
const report = (figure: string, value: number, unit: string) => lines.push(`${figure}: ${value.toFixed(1)} ${unit}`)
const megabytes = () => {
  globalThis.gc?.()
  return process.memoryUsage().rss / 1e6
}

async function median(rounds: number, work: () => Promise<unknown>): Promise<number> {
  const durations: number[] = []
  for (let round = 0; round < rounds; round++) {
    const startedAt = performance.now()
    await work()
    durations.push(performance.now() - startedAt)
  }
  return durations.sort((one, other) => one - other)[Math.floor(rounds / 2)] ?? 0
}

const service = new LocalSTTService(new SidecarSupervisor({ basePort: 19_300 }))
await service.initialize()
const tenSeconds = Buffer.alloc(320_000, 1)
await median(20, () => service.transcribe(tenSeconds))
report('What a transcription of 10 s adds to the engine', await median(50, () => service.transcribe(tenSeconds)), 'ms')

const audio = new RecordedAudio()
const capture = new AudioCaptureService()
const before = megabytes()
const recorded = new Promise<void>((resolve) => {
  capture.on('audio-data', ({ buffer }) => {
    audio.append(buffer)
    if (audio.bytes >= HOUR_BYTES) resolve()
  })
})
await capture.start()
await recorded
await capture.stop()
report('Memory for an hour of recording beyond its audio', megabytes() - before - audio.bytes / 1e6, 'MB')
const preview = await median(50, () => service.transcribePartial(audio.tail(PREVIEW_BYTES)))
report('A preview at the end of that hour', preview, 'ms')

const hour = audio.merge()
const beforeTranscription = megabytes()
report(
  'Its transcription by an engine that only reads the audio',
  await median(5, () => service.transcribe(hour)),
  'ms',
)
report('Memory that this takes', Math.max(0, megabytes() - beforeTranscription), 'MB')

await service.dispose()
rmSync(folder, { recursive: true })
process.stdout.write(`${lines.join('\n')}\n`)
process.exit()
