import { analyse } from 'chardet'
import { decodeKorean } from './decode-korean.ts'

/** Text has no zero bytes, but for UTF-16; a program or a picture has one among its first. */
const BINARY_PROBE_BYTES = 8192
const SURE = 90
/** One that hardly leaves a byte without a letter. */
const WESTERN = 'windows-1252'
const KOREAN = 'EUC-KR'
const JAPANESE = 'Shift_JIS'

/**
 * The text of a file that doesn't say how it is written, in the encoding that fits best: a damaged or missing
 * byte costs one letter. Empty for what is no text.
 */
export function decodeText(bytes: Uint8Array): string {
  const unicode = byMark(bytes) ?? byZeros(bytes)
  if (unicode !== undefined) return unicode && decode(bytes, unicode)
  const text = decode(bytes, 'utf-8')
  const damaged = count(text, /\ufffd/g)
  // By chance only a few bytes of another encoding make letters in this one.
  if (damaged <= count(text, /[^\0-\x7f\ufffd]/g)) return text
  return decode(bytes, guess(bytes))
}

/** Windows' own editor calls UTF-16 "Unicode". */
function byMark([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined
}

/** Without a mark, blanks and line ends still tell UTF-16: of each, the same byte is zero. Of a "가" it is the other. */
function byZeros(bytes: Uint8Array): string | undefined {
  const zeros = [0, 0]
  for (const [index, byte] of bytes.subarray(0, BINARY_PROBE_BYTES).entries()) {
    if (byte === 0) zeros[index % 2] = (zeros[index % 2] ?? 0) + 1
  }
  const [even = 0, odd = 0] = zeros
  if (even + odd === 0) return undefined
  const encoding = even < odd ? 'utf-16le' : 'utf-16be'
  // biome-ignore lint/suspicious/noControlCharactersInRegex: text has none but these
  return /[\0-\x08\x0e-\x1f\ufffd]/.test(decode(bytes, encoding)) ? '' : encoding
}

function guess(bytes: Uint8Array): string {
  const likely = analyse(bytes)
  const [best] = likely
  if (best && best.confidence >= SURE) return best.name
  // A few words are too little for a guess by frequency.
  const japanese = decode(bytes, JAPANESE)
  if (/[\u3041-\u30ff]/.test(japanese) && !japanese.includes('\ufffd')) return JAPANESE
  // "Äpfel" has a single Korean syllable.
  const korean = decodeKorean(bytes).replace(/(?<![\uac00-\ud7a3])[\uac00-\ud7a3](?![\uac00-\ud7a3])/g, '\ufffd')
  if (count(korean, /[\uac00-\ud7a3]/g) > count(korean, /[^\0-\x7f\uac00-\ud7a3]/g)) return KOREAN
  return likely.find(({ name }) => !/[\ufffd\p{Co}]/u.test(decode(bytes, name)))?.name ?? WESTERN
}

function decode(bytes: Uint8Array, encoding: string): string {
  if (encoding === KOREAN) return decodeKorean(bytes)
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    // Not every encoding that can be recognised can be read.
    return new TextDecoder(WESTERN).decode(bytes)
  }
}

function count(text: string, letters: RegExp): number {
  return text.match(letters)?.length ?? 0
}
