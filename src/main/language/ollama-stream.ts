import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { type ByteReader, readLines } from './byte-lines.ts'

export interface OllamaFrame {
  error?: unknown
  done?: boolean
  /** "length" where the answer was cut for want of room. */
  done_reason?: string
  response?: unknown
  /** What the model thought, where the server tells it from the answer. */
  thinking?: unknown
  message?: { content?: unknown; thinking?: unknown }
  model?: string
  prompt_eval_count?: number
  prompt_eval_cached_count?: number
  prompt_eval_duration?: number
  eval_count?: number
  eval_duration?: number
  total_duration?: number
}

/** The caller ends the reader. */
export async function* readNdjsonLines(reader: ByteReader): AsyncGenerator<string, void, void> {
  for await (const line of readLines(reader)) if (line.trim() !== '') yield line
}

export function parseOllamaFrame(line: string): OllamaFrame {
  const frame = parseJsonOrNull(line)
  if (typeof frame === 'object' && frame !== null) return frame
  throw new VyraError(ErrorCode.LLMProcessingFailed, 'Ollama returned malformed NDJSON')
}
