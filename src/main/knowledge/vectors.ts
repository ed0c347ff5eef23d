import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('SqliteChunkStore')

/**
 * A vector's direction in a quarter of the room: the first question after a start waits until all are read. What
 * is lost moves a passage by less than a place.
 */
export function packVector(vector: ArrayLike<number>): Int8Array {
  let largest = 0
  for (let index = 0; index < vector.length; index++) largest = Math.max(largest, Math.abs(vector[index] as number))
  return Int8Array.from(vector, (value) => (largest === 0 ? 0 : Math.round((value * 127) / largest)))
}

/** Early versions kept only the JSON text. */
export function decodeFloat32Buffer(blob: Buffer | null, json: string): Float32Array | undefined {
  // A copy, because the row's bytes may begin anywhere in a larger buffer.
  if (blob && blob.length >= 4 && blob.length % 4 === 0) return new Float32Array(new Uint8Array(blob).buffer)
  return json ? decodeJson(json) : undefined
}

/** Of the same direction and of length 1. */
export function unitVector(vector: ArrayLike<number>): Float32Array {
  let squares = 0
  for (let index = 0; index < vector.length; index++) squares += (vector[index] as number) ** 2
  const length = Math.sqrt(squares) || 1
  const unit = new Float32Array(vector)
  // Many times as fast as with a function for each value.
  for (let index = 0; index < unit.length; index++) unit[index] = (unit[index] as number) / length
  return unit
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
