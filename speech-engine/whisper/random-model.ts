import { closeSync, openSync, writeSync } from 'node:fs'

const MAGIC = 0x67676d6c
const VOCABULARY = 51_865
/** One that Whisper looks up. */
const BLANK = ' '
const [MELS, FREQUENCIES] = [80, 201]
const [AUDIO_CONTEXT, TEXT_CONTEXT] = [1500, 448]
/** The width that each of Whisper's heads has. */
const HEAD = 64
const [WHOLE, HALF] = [0, 1]
/** As a number of half precision. */
const EIGHT = 0x4800

/** After which any text ends; the numbers of all tokens are Whisper's own. */
const END_OF_TEXT = 50_257

interface Shape {
  /** As many as the model hears in everything. */
  words: string[]
  width: number
  layers: number
}

const SMALLEST: Shape = { words: [' speech'], width: HEAD, layers: 1 }

/**
 * Writes a Whisper model that has learnt nothing, of 7 MB unless a larger one is asked for. It loads and transcribes
 * as a real one does, and hears the same words in everything: left to chance, it would babble for minutes.
 */
export function writeRandomModel(path: string, { words, width, layers } = SMALLEST): void {
  const file = openSync(path, 'w')
  const integers = (...values: number[]) => writeSync(file, Buffer.from(Int32Array.from(values).buffer))
  const numbers = (count: number, type: number, known: Record<number, number> = {}) => {
    const values = type === HALF ? new Uint16Array(count) : new Float32Array(count)
    const some = randomNumbers(Math.min(count, SOME), type)
    for (let start = 0; start < count; start += SOME) values.set(some.subarray(0, count - start), start)
    for (const [place, value] of Object.entries(known)) values[Number(place)] = value
    writeSync(file, values)
  }
  const tensor = (name: string, type: number, sizes: number[], known?: Record<number, number>) => {
    integers(sizes.length, name.length, type, ...sizes)
    writeSync(file, name)
    numbers(
      sizes.reduce((product, size) => product * size, 1),
      type,
      known,
    )
  }
  const layer = (name: string, inputs: number, outputs: number, hasBias = true) => {
    tensor(`${name}.weight`, HALF, [inputs, outputs])
    if (hasBias) tensor(`${name}.bias`, WHOLE, [outputs])
  }
  const norm = (name: string) => {
    tensor(`${name}.weight`, WHOLE, [width], Array(width).fill(1))
    tensor(`${name}.bias`, WHOLE, [width])
  }
  const attention = (name: string) => {
    norm(`${name}_ln`)
    for (const part of ['query', 'key', 'value', 'out']) layer(`${name}.${part}`, width, width, part !== 'key')
  }
  const block = (name: string) => {
    attention(`${name}.attn`)
    norm(`${name}.mlp_ln`)
    layer(`${name}.mlp.0`, width, 4 * width)
    layer(`${name}.mlp.2`, 4 * width, width)
  }

  const heads = width / HEAD
  integers(MAGIC, VOCABULARY, AUDIO_CONTEXT, width, heads, layers, TEXT_CONTEXT, width, heads, layers, MELS, HALF)
  integers(MELS, FREQUENCIES)
  numbers(MELS * FREQUENCIES, WHOLE)
  integers(words.length + 1)
  for (const word of [BLANK, ...words]) {
    integers(word.length)
    writeSync(file, word)
  }
  tensor('encoder.positional_embedding', WHOLE, [width, AUDIO_CONTEXT])
  tensor('encoder.conv1.weight', HALF, [3, MELS, width])
  tensor('encoder.conv1.bias', WHOLE, [1, width])
  tensor('encoder.conv2.weight', HALF, [3, width, width])
  tensor('encoder.conv2.bias', WHOLE, [1, width])
  norm('encoder.ln_post')
  for (let layer = 0; layer < layers; layer++) block(`encoder.blocks.${layer}`)
  // The place in the text alone decides what comes next: the words behind the three marks of a start, then the end.
  const next = (place: number) => Math.min(Math.max(0, place - 2), words.length)
  const places = Array.from({ length: TEXT_CONTEXT }, (_, place) => [place * width + next(place), 1000])
  tensor('decoder.positional_embedding', WHOLE, [width, TEXT_CONTEXT], Object.fromEntries(places))
  const tokens = [...words.map((_, word) => 1 + word), END_OF_TEXT].map((token, next) => [token * width + next, EIGHT])
  tensor('decoder.token_embedding.weight', HALF, [width, VOCABULARY], Object.fromEntries(tokens))
  norm('decoder.ln')
  for (let layer = 0; layer < layers; layer++) {
    block(`decoder.blocks.${layer}`)
    attention(`decoder.blocks.${layer}.cross_attn`)
  }
  closeSync(file)
}

/** Repeated for larger parts. */
const SOME = 999_983

/** The same each time. */
function randomNumbers(count: number, type: number): Uint16Array | Float32Array {
  let seed = count
  const next = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647 - 0.5
  }
  return type === HALF
    ? Uint16Array.from({ length: count }, () => (next() < 0 ? 0x8000 : 0) | (0x2800 + Math.floor(next() * 0x800)))
    : Float32Array.from({ length: count }, next)
}
