import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

export interface Segment {
  text: string
  start: number
  end: number
  avg_logprob: number
}

const ENGLISH_MODEL = '/usr/share/pocketsphinx/model/en-us/en-us'
const WORD = /^(\S+) (\d+\.\d+) (\d+\.\d+) (\d\.\d+)$/

/** Debian's recogniser, for English only; without it there is nothing that could listen. */
export function canRecognise(): boolean {
  return existsSync(ENGLISH_MODEL) && existsSync('/usr/bin/pocketsphinx_continuous')
}

export async function recognise(pcm: Buffer): Promise<Segment[]> {
  const folder = await mkdtemp(join(tmpdir(), 'speech-engine-'))
  try {
    const file = join(folder, 'audio.raw')
    await writeFile(file, pcm)
    const { stdout } = await promisify(execFile)(
      'pocketsphinx_continuous',
      ['-infile', file, '-time', 'yes', '-logfn', '/dev/null'],
      { maxBuffer: 100_000_000 },
    )
    return readUtterances(stdout)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Each utterance is a line of text, then a line for each of its words with times and probability. */
function readUtterances(output: string): Segment[] {
  const segments: Segment[] = []
  let words: RegExpExecArray[] = []
  const finish = () => {
    const spoken = words.filter(([, word = '']) => !/^[<[+]/.test(word))
    const [first, last] = [spoken[0], spoken.at(-1)]
    if (first && last) {
      const logs = spoken.map((word) => Math.log(Math.max(1e-6, Number(word[4]))))
      segments.push({
        text: spoken.map((word) => word[1]?.replace(/\(\d+\)$/, '')).join(' '),
        start: Number(first[2]),
        end: Number(last[3]),
        avg_logprob: logs.reduce((sum, log) => sum + log, 0) / logs.length,
      })
    }
    words = []
  }
  for (const line of output.split('\n')) {
    const word = WORD.exec(line.trim())
    if (word) words.push(word)
    else finish()
  }
  finish()
  return segments
}
