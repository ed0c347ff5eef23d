import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { type Dictation, startDictation } from '../e2e/support/dictation.ts'
import { ask } from '../e2e/support/program.ts'
import { getMeeting } from '../e2e/support/recorded-meetings.ts'
import { newestRecord } from '../e2e/support/records.ts'
import type { FileTranscriptionResult, MeetingLiveSession } from '../src/shared/meetings/meetings.ts'
import { applySpeakerLabels } from '../src/shared/meetings/speaker-labels.ts'
import { parseTranscriptLines } from '../src/shared/meetings/transcript-lines.ts'
import { median, report } from './support/figures.ts'
import { compareWords, shareWithRightSpeaker } from './support/heard-words.ts'
import { processTree } from './support/processes.ts'
import { RECORDINGS } from './support/recordings.ts'

/**
 * Two recorded meetings, heard by the real program with the model that it brings, which finds out their language: as a
 * file, and in real time as captions and as a meeting. All of it, LONG_SPEECH=all, takes hours; by default only the files
 * are heard. LONG_SPEECH names more of it, or a folder with others: LONG_SPEECH="file meeting ko in-en /home/me/meetings"
 * is the Korean one with the program in English.
 */
const WAYS = ['file', 'hour', 'captions', 'both', 'meeting'] as const
const wanted = (process.env.LONG_SPEECH ?? 'file').split(' ')
const recordings = wanted.find(isAbsolute) ?? join(RECORDINGS, 'meetings')
const pick = <Name extends string>(names: readonly Name[]) =>
  names.some((name) => wanted.includes(name)) ? names.filter((name) => wanted.includes(name)) : names

/** How much may be wrong, in percent. */
const LIMITS: Record<string, number> = { 'ko file': 15, 'ko meeting': 20 }

interface Utterance {
  who: string
  text: string
  start: number
  end: number
}

execFileSync(process.execPath, ['scripts/build.mjs'])
execFileSync(process.execPath, ['scripts/build-whisper.mjs'])
const folder = mkdtempSync(join(tmpdir(), 'vyra-long-speech-'))
try {
  for (const language of pick(['en', 'ko'])) {
    for (const program of pick(['in-en', 'in-ko'])) {
      for (const way of pick(WAYS)) await hear(language, program.slice('in-'.length), way)
    }
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}
process.exit()

async function hear(language: string, program: string, way: (typeof WAYS)[number]) {
  const said: Utterance[] = JSON.parse(readFileSync(join(recordings, `${language}.json`), 'utf8'))
  const [mic, pc] = ['mic', 'pc'].map((part) => join(recordings, `${language}-${part}.ogg`)) as [string, string]
  const save = (name: string, ...sources: string[]) => {
    const path = join(folder, `${name}.wav`)
    execFileSync('sox', [...sources, '-b', '16', path])
    return path
  }
  const models = mkdtempSync(join(folder, 'models-'))
  const microphone = way === 'both' ? save('mic', mic) : save('all', '-m', '-v', '1', mic, '-v', '1', pc)
  const running = await startDictation(microphone, {
    models,
    settings: { language: program, sttLanguage: 'auto', soundEnabled: false },
  })
  const name = `${language}, program in ${program}, ${way}`
  try {
    if (way === 'file' || way === 'hour') {
      const times = way === 'hour' ? Math.round(3600 / (said.at(-1)?.end ?? 3600)) : 1
      const filePath = times > 1 ? save('hour', ...Array(times).fill(microphone)) : microphone
      const endWatch = watchMemory(running.program.pid)
      const { fullText, segments, processingTimeMs } = await ask<FileTranscriptionResult>(
        running.program,
        'fileTranscription.start',
        { filePath },
      ).finally(endWatch)
      console.log(`${name}: ${Math.round(processingTimeMs / 1000)} s`)
      tell(name, Array(times).fill(said).flat(), fullText)
      if (times > 1) return
      const lines = segments.map(({ start, text }) => ({
        timestampMs: 1000 * Math.floor(start),
        timed: true,
        speaker: null,
        text,
      }))
      tellSpeakers(name, said, lines)
    } else if (way === 'meeting') await recordMeeting(running, name, said)
    else await showCaptions(running, name, said, way === 'both' ? save('pc', pc) : undefined)
  } finally {
    await running.stop()
  }
}

/** Answers how to end it, and tell how much it was early and late. */
function watchMemory(program: number): () => void {
  const seen = new Map<string, number[]>()
  const timer = setInterval(() => {
    processTree(program).forEach(({ name, megabytes }, index) => {
      const part = index === 0 ? 'main process' : name === 'whisper-worker' ? name : undefined
      if (part) seen.set(part, [...(seen.get(part) ?? []), megabytes])
    })
  }, 2000)
  return () => {
    clearInterval(timer)
    for (const [part, megabytes] of seen) {
      const tenth = Math.ceil(megabytes.length / 10)
      const [early, late] = [megabytes.slice(tenth, 2 * tenth), megabytes.slice(-tenth)].map(median)
      console.log(`${part}: ${early?.toFixed()} MB early, ${late?.toFixed()} MB late`)
    }
  }
}

async function recordMeeting({ program, logged }: Dictation, name: string, said: Utterance[]) {
  const { sessionId } = await ask<{ sessionId: string }>(program, 'meetingMode.startRecording')
  const delays: number[] = []
  const known = new Set<string>()
  let isOver = false
  const watching = (async () => {
    while (!isOver) {
      const { segments, startedAt } = await ask<MeetingLiveSession>(program, 'meetingMode.getLiveSession')
      segments.forEach(({ id }, index) => {
        if (known.has(id)) return
        known.add(id)
        const next = (segments[index + 1]?.timestamp ?? Number.POSITIVE_INFINITY) - startedAt
        const now = Date.now() - startedAt
        const words = said.findLast(({ start }) => start * 1000 < Math.min(next, now) - 100)
        if (words) delays.push(now - Math.min(words.end * 1000, next))
      })
      await delay(200)
    }
  })()
  await logged(/The recording has been played/, 1_000_000)
  await delay(3000)
  isOver = true
  await watching
  await ask(program, 'meetingMode.stopRecording')
  const { rawTranscript } = await getMeeting(program, sessionId)
  const lines = parseTranscriptLines(rawTranscript)
  tell(name, said, lines.map(({ text }) => text).join(' '))
  tellSpeakers(name, said, lines)
  report('From the end of a line to the line', delays)
}

async function showCaptions({ program, logged }: Dictation, name: string, said: Utterance[], computer?: string) {
  const source = computer ? 'both' : 'mic'
  await ask(program, 'config.set', { key: 'captionAudioSource', value: source })
  await ask(program, 'caption.start')
  const BLOCK = 8192
  const began = performance.now()
  const sound = computer ? readFileSync(computer).subarray(44) : Buffer.alloc(0)
  for (let at = 0; at < sound.length; at += BLOCK) {
    const block = sound.subarray(at, at + BLOCK).toString('base64')
    await program.main.evaluate(
      `desktopApi.caption.sendSystemAudioData(Uint8Array.from(atob('${block}'), (letter) => letter.charCodeAt(0)))`,
    )
    await delay(Math.max(0, began + at / 32 - performance.now()))
  }
  await logged(/The recording has been played/, 1_000_000)
  await delay(2000)
  await ask(program, 'caption.stop')
  tell(name, said, (await newestRecord(program))?.originalText ?? '')
}

function tell(name: string, said: Utterance[], heard: string) {
  const all = said.map(({ text }) => text).join(' ')
  const { wrong, said: count, longestLoss } = compareWords(all, heard)
  const share = (100 * wrong) / count
  console.log(`${name}: ${share.toFixed(1)} % of ${count} wrong; longest loss: "${longestLoss}"`)
  const [language, , way] = name.split(', ')
  const limit = LIMITS[`${language} ${way}`]
  if (limit) console.log(`${share <= limit ? 'Holds' : "DOESN'T HOLD"}: at most ${limit} % wrong`)
}

function tellSpeakers(name: string, said: Utterance[], lines: ReturnType<typeof parseTranscriptLines>) {
  const labelled = applySpeakerLabels(
    lines,
    said.map(({ start, end, who }) => ({ start, end, speaker: who })),
  )
  const share = shareWithRightSpeaker(
    said.map(({ who, text }) => ({ speaker: who, text })),
    labelled,
  )
  console.log(`${name}: ${(100 * share).toFixed(1)} % with the right speaker`)
}
