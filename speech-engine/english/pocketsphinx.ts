import { execFile } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Segment } from '../recogniser.ts'
import { withoutLongSilences } from '../silence.ts'
import { cutAtPauses } from './stretches.ts'

const PROGRAM = 'pocketsphinx_batch'
const MODELS = '/usr/share/pocketsphinx/model/en-us'
const COMMON = [
  ...['-hmm', `${MODELS}/en-us`, '-lm', `${MODELS}/en-us.lm.bin`, '-dict', `${MODELS}/cmudict-en-us.dict`],
  ...['-adcin', 'yes', '-cepext', '.raw', '-logfn', '/dev/null'],
  // Silence that it removes would be missing from the words' times.
  ...['-remove_silence', 'no'],
  // Without the faintest noise it hears words in perfect silence.
  ...['-dither', 'yes', '-seed', '1'],
]
/** Wider searches than its own, and a dearer new word: found with some minutes of three speakers. */
const THOROUGH = [
  ...['-beam', '1e-80', '-wbeam', '1e-60', '-maxhmmpf', '100000'],
  ...['-fwdflatbeam', '1e-80', '-fwdflatwbeam', '1e-40', '-wip', '0.1', '-bestpathlw', '11'],
]
const QUICK = ['-fwdflat', 'no']
/** Between two phrases. */
const PAUSE_SECONDS = 0.15

/** The model knows an average speaker; these factors bring deeper and higher voices nearer to that. */
const VOICES = [0.9, 1, 1.1]

/** Debian's recogniser, for English only; without it there is nothing that could listen. */
export function canRecognise(): boolean {
  return existsSync(MODELS) && existsSync(`/usr/bin/${PROGRAM}`)
}

/** One segment for each phrase. */
export async function recognise(pcm: Buffer, quick: boolean, caller: AbortSignal): Promise<Segment[]> {
  const folder = await mkdtemp(join(tmpdir(), 'speech-engine-'))
  const engine = new AbortController()
  /** Also when the engine is shut down meanwhile: nobody's speech stays behind. */
  const cleanUp = () => {
    engine.abort()
    rmSync(folder, { recursive: true, force: true })
  }
  process.once('exit', cleanUp)
  try {
    const signal = AbortSignal.any([caller, engine.signal])
    const speech = withoutLongSilences(pcm)
    const stretches = cutAtPauses(speech.pcm)
    await Promise.all(stretches.map((stretch, index) => writeFile(join(folder, `${index}.raw`), stretch.pcm)))
    const voices = quick ? [1] : VOICES
    const processes = Math.min(stretches.length, Math.ceil(availableParallelism() / voices.length))
    const runs = voices.flatMap((voice) =>
      Array.from({ length: processes }, (_, first) => {
        const share = [...stretches.keys()].filter((index) => index % processes === first)
        return hear({ folder, share, voice, options: quick ? QUICK : THOROUGH, signal })
      }),
    )
    const heard = (await Promise.all(runs)).flat()
    return stretches.flatMap(({ start }, index) => {
      const [best] = heard.filter(({ stretch }) => stretch === index).sort((one, other) => other.score - one.score)
      return phrasesOf(best?.words ?? []).map((words) => segmentOf(words, (moment) => speech.timeOf(start + moment)))
    })
  } finally {
    process.off('exit', cleanUp)
    cleanUp()
  }
}

interface Heard {
  stretch: number
  /** How well the words fit the sound. */
  score: number
  words: Word[]
}

interface Word {
  text: string
  /** Seconds from the start of the stretch. */
  start: number
  end: number
  probability: number
}

interface Run {
  folder: string
  /** The numbers of the stretches that one process hears. */
  share: number[]
  voice: number
  options: string[]
  signal: AbortSignal
}

async function hear({ folder, share, voice, options, signal }: Run): Promise<Heard[]> {
  const name = join(folder, `${share[0]}-${voice}`)
  const files = ['-cepdir', folder, '-ctl', `${name}.list`, '-hyp', `${name}.scores`, '-ctm', `${name}.words`]
  await writeFile(`${name}.list`, `${share.join('\n')}\n`)
  await promisify(execFile)(PROGRAM, [...COMMON, ...options, '-warp_params', String(voice), ...files], { signal })
  const [scores, words] = await Promise.all([readFile(`${name}.scores`, 'utf8'), readFile(`${name}.words`, 'utf8')])
  const linesOf = Map.groupBy(words.split('\n'), (line) => Number.parseInt(line, 10))
  return [...scores.matchAll(/\((\d+) (-?\d+)\)$/gm)].map(([, stretch, score]) => ({
    stretch: Number(stretch),
    score: Number(score),
    words: (linesOf.get(Number(stretch)) ?? []).map(readWord).filter(({ text }) => !/^[<[+]/.test(text)),
  }))
}

/** A line: the stretch, a channel, the start and the length in seconds, the word, its probability. */
function readWord(line: string): Word {
  const [, , start, length, word = '', probability] = line.split(' ')
  return {
    // A word's other pronunciations are numbered.
    text: word.replace(/\(\d+\)$/, ''),
    start: Number(start),
    end: Number(start) + Number(length),
    probability: Number(probability),
  }
}

function phrasesOf(words: Word[]): Word[][] {
  const phrases: Word[][] = []
  words.forEach((word, index) => {
    if (word.start - (words[index - 1]?.end ?? Number.NEGATIVE_INFINITY) > PAUSE_SECONDS) phrases.push([])
    phrases.at(-1)?.push(word)
  })
  return phrases
}

function segmentOf(words: Word[], timeOf: (moment: number) => number): Segment {
  const logs = words.map(({ probability }) => Math.log(Math.max(1e-6, probability)))
  return {
    text: words.map(({ text }) => text).join(' '),
    start: timeOf(words[0]?.start ?? 0),
    end: timeOf(words.at(-1)?.end ?? 0),
    avg_logprob: logs.reduce((sum, log) => sum + log, 0) / logs.length,
  }
}
