import { closeSync, openSync, writeSync } from 'node:fs'

const MAGIC = 0x67676d6c
const VOCABULARY = 51_865
/** The blank is one that Whisper looks up. */
const WORDS = [' ', ' speech']
const [MELS, FREQUENCIES] = [80, 201]
const [AUDIO_CONTEXT, TEXT_CONTEXT, WIDTH] = [1500, 448, 64]
const [WHOLE, HALF] = [0, 1]
/** As a number of half precision. */
const EIGHT = 0x4800

/** After which any text ends; the numbers of all tokens are Whisper's own. */
const END_OF_TEXT = 50_257

/**
 * Writes a Whisper model of 7 MB that has learnt nothing. It loads and transcribes as a real one does,
 * and hears " speech" in everything: left to chance, it would babble for minutes.
 */
export function writeRandomModel(path: string): void {
  const file = openSync(path, 'w')
  const integers = (...values: number[]) => writeSync(file, Buffer.from(Int32Array.from(values).buffer))
  const numbers = (count: number, type: number, known: Record<number, number> = {}) => {
    // The same weights each time.
    let seed = count
    const next = () => {
      seed = (seed * 48_271) % 2_147_483_647
      return seed / 2_147_483_647 - 0.5
    }
    const values =
      type === HALF
        ? Uint16Array.from({ length: count }, () => (next() < 0 ? 0x8000 : 0) | (0x2800 + Math.floor(next() * 0x800)))
        : Float32Array.from({ length: count }, next)
    for (const [place, value] of Object.entries(known)) values[Number(place)] = value
    writeSync(file, Buffer.from(values.buffer))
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
    tensor(`${name}.weight`, WHOLE, [WIDTH], Array(WIDTH).fill(1))
    tensor(`${name}.bias`, WHOLE, [WIDTH])
  }
  const attention = (name: string) => {
    norm(`${name}_ln`)
    for (const part of ['query', 'key', 'value', 'out']) layer(`${name}.${part}`, WIDTH, WIDTH, part !== 'key')
  }
  const block = (name: string) => {
    attention(`${name}.attn`)
    norm(`${name}.mlp_ln`)
    layer(`${name}.mlp.0`, WIDTH, 4 * WIDTH)
    layer(`${name}.mlp.2`, 4 * WIDTH, WIDTH)
  }

  integers(MAGIC, VOCABULARY, AUDIO_CONTEXT, WIDTH, 1, 1, TEXT_CONTEXT, WIDTH, 1, 1, MELS, HALF)
  integers(MELS, FREQUENCIES)
  numbers(MELS * FREQUENCIES, WHOLE)
  integers(WORDS.length)
  for (const word of WORDS) {
    integers(word.length)
    writeSync(file, word)
  }
  tensor('encoder.positional_embedding', WHOLE, [WIDTH, AUDIO_CONTEXT])
  tensor('encoder.conv1.weight', HALF, [3, MELS, WIDTH])
  tensor('encoder.conv1.bias', WHOLE, [1, WIDTH])
  tensor('encoder.conv2.weight', HALF, [3, WIDTH, WIDTH])
  tensor('encoder.conv2.bias', WHOLE, [1, WIDTH])
  norm('encoder.ln_post')
  block('encoder.blocks.0')
  // The place in the text alone decides what comes next: the word behind the three marks of a start, then the end.
  const places = Array.from({ length: TEXT_CONTEXT }, (_, place) => [place * WIDTH + (place < 3 ? 0 : 1), 1000])
  tensor('decoder.positional_embedding', WHOLE, [WIDTH, TEXT_CONTEXT], Object.fromEntries(places))
  const [word, end] = [1 * WIDTH, END_OF_TEXT * WIDTH + 1]
  tensor('decoder.token_embedding.weight', HALF, [WIDTH, VOCABULARY], { [word]: EIGHT, [end]: EIGHT })
  norm('decoder.ln')
  block('decoder.blocks.0')
  attention('decoder.blocks.0.cross_attn')
  closeSync(file)
}
