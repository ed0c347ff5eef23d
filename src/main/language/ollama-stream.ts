import { ErrorCode, VyraError } from '../../shared/errors.ts'

export interface ByteReader {
  read(): Promise<{ done: boolean; value?: Uint8Array }>
  cancel(): Promise<void>
}

export interface OllamaFrame {
  done?: boolean
  response?: unknown
  message?: { content?: unknown }
  model?: string
  prompt_eval_count?: number
  prompt_eval_cached_count?: number
  prompt_eval_duration?: number
  eval_count?: number
  eval_duration?: number
  total_duration?: number
}

/** The text's lines that aren't blank; the last one may lack its line break. The caller ends the reader. */
export async function* readNdjsonLines(reader: ByteReader): AsyncGenerator<string, void, void> {
  const decoder = new TextDecoder()
  let unfinished = ''
  for (;;) {
    const { done, value } = await reader.read()
    const lines = decoder.decode(value, { stream: !done }).split('\n')
    lines[0] = unfinished + lines[0]
    unfinished = lines.pop() ?? ''
    for (const line of lines) if (line.trim() !== '') yield line
    if (done) break
  }
  if (unfinished.trim() !== '') yield unfinished.trim()
}

export function parseOllamaFrame(line: string): OllamaFrame {
  let frame: unknown
  try {
    frame = JSON.parse(line)
  } catch {
    // Reported below, as everything else that is no object.
  }
  if (typeof frame === 'object' && frame !== null) return frame
  throw new VyraError(ErrorCode.LLMProcessingFailed, 'Ollama returned malformed NDJSON')
}

/** Some models think aloud although they are told not to. */
export function stripReasoningBlocks(text: string): string {
  return text
    .replace(/<think>[\s\S]*?<\/think>\s*/gi, '')
    .replace(/<thinking>[\s\S]*?<\/thinking>\s*/gi, '')
    .trim()
}
