import { analyse } from 'chardet'

/** Text has no zero bytes, but for UTF-16; a program or a picture has one among its first. */
const BINARY_PROBE_BYTES = 8192
const SURE = 90
const KOREAN = 'euc-kr'

/**
 * The text of a file that doesn't say how it is written, in the encoding that fits best: a damaged or missing
 * byte costs one letter. Empty for what is no text.
 */
export function decodeText(bytes: Uint8Array): string {
  const unicode = byMark(bytes)
  if (unicode) return decode(bytes, unicode)
  if (bytes.subarray(0, BINARY_PROBE_BYTES).includes(0)) return ''
  const text = decode(bytes, 'utf-8')
  // By chance only a few bytes of another encoding make letters in this one.
  const isUtf8 = count(text, /\ufffd/g) <= count(text, /[^\0-\x7f\ufffd]/g)
  return isUtf8 ? text : decode(bytes, guess(bytes))
}

/** Windows' own editor calls UTF-16 "Unicode". */
function byMark([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined
}

function guess(bytes: Uint8Array): string {
  const [best] = analyse(bytes)
  // A few words are too little for a guess by frequency, but others rarely make Korean syllables alone.
  const isKorean = (!best || best.confidence < SURE) && !/[\ufffd\p{Script=Han}]/u.test(decode(bytes, KOREAN))
  return isKorean || !best ? KOREAN : best.name
}

function decode(bytes: Uint8Array, encoding: string): string {
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    // Not every encoding that can be recognised can be read.
    return new TextDecoder('windows-1252').decode(bytes)
  }
}

function count(text: string, letters: RegExp): number {
  return text.match(letters)?.length ?? 0
}
