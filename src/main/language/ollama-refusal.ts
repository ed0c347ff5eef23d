import type { Response } from 'undici'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'

const LONGEST_REASON = 300

/** A refused request in the server's own words, or with what to do where the model is missing. */
export async function describeRefusal(response: Response, model: string, prefix: string): Promise<VyraError> {
  const reason = reasonOf(await response.text().catch(() => ''))
  if (response.status === 404 && /\bmodel\b/i.test(reason)) return missingModel(model)
  if (/context length|context size/i.test(reason))
    return new VyraError(ErrorCode.LLMPromptTooLong, `${prefix}: ${reason}`)
  const error = new VyraError(ErrorCode.LLMProcessingFailed, reason ? `${prefix}: ${reason}` : prefix)
  return error.because(reasonOfOllama(reason) ?? 'error.modelFailed')
}

function reasonOf(body: string): string {
  try {
    const reply: unknown = JSON.parse(body)
    return isRecord(reply) && typeof reply.error === 'string' ? reply.error.trim().slice(0, LONGEST_REASON) : ''
  } catch {
    // A server in between answers in plain text, or with a page that says nothing here.
    return body.includes('<') ? '' : body.trim().slice(0, LONGEST_REASON)
  }
}

function missingModel(model: string): VyraError {
  const message = `Ollama doesn't have the model ${model}`
  return new VyraError(ErrorCode.LLMModelNotFound, message).because('error.namedModelMissing', { model })
}

/** What the server's own words mean to the user. */
export function reasonOfOllama(words: string): TextKey | undefined {
  return OLLAMA_WORDS.find(([pattern]) => pattern.test(words))?.[1]
}

const OLLAMA_WORDS: readonly (readonly [RegExp, TextKey])[] = [
  [/memory/i, 'error.modelMemory'],
  [/no space|disk/i, 'error.diskFull'],
  [/file does not exist|not found|invalid model/i, 'error.modelUnknown'],
  [/dial tcp|no such host|lookup|timeout|connection/i, 'error.offline'],
]
