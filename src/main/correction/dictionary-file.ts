import { closeSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { SpellingDictionary } from '../../shared/correction/spelling-dictionary.ts'

const CHUNK_BYTES = 65_536

export function readDictionary(folder: string): SpellingDictionary {
  return new SpellingDictionary(readLines(join(folder, 'index.aff')), readLines(join(folder, 'index.dic')))
}

function* readLines(path: string): Iterable<string> {
  const file = openSync(path, 'r')
  try {
    const chunk = new Uint8Array(CHUNK_BYTES)
    const decoder = new StringDecoder()
    let rest = ''
    for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
      const lines = (rest + decoder.write(chunk.subarray(0, length))).split(/\r?\n/)
      rest = lines.pop() ?? ''
      yield* lines
    }
    yield rest
  } finally {
    closeSync(file)
  }
}
