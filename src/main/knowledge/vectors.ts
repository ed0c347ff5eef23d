import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('SqliteChunkStore')

/** Four little-endian bytes for each value, as every processor that the program runs on keeps them. */
export function encodeFloat32Buffer(vector: Float32Array): Buffer {
  return Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength)
}

/** Early versions kept only the JSON text. */
export function decodeFloat32Buffer(blob: Buffer | null, json: string): Float32Array | undefined {
  // A copy, because the row's bytes may begin anywhere in a larger buffer.
  if (blob && blob.length >= 4 && blob.length % 4 === 0) return new Float32Array(new Uint8Array(blob).buffer)
  return json ? decodeJson(json) : undefined
}

/** Of the same direction and of length 1, so that comparing two takes no more than their product. */
export function unitVector(vector: Float32Array): Float32Array {
  const length = Math.hypot(...vector)
  return length === 0 ? vector : vector.map((value) => value / length)
}

function decodeJson(json: string): Float32Array | undefined {
  let values: unknown
  try {
    values = JSON.parse(json)
  } catch (thrown) {
    return skip(`malformed JSON embedding fallback: ${causeOf(thrown)}`)
  }
  if (!Array.isArray(values) || values.length === 0) return skip('non-array or empty JSON embedding fallback')
  const wrong = values.findIndex((value) => !Number.isFinite(value))
  return wrong === -1 ? new Float32Array(values) : skip(`non-finite embedding value at index ${wrong}`)
}

function skip(fault: string): undefined {
  log.warn(`Skipping RAG chunk with ${fault}`)
}
