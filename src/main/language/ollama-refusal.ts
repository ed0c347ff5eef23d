import type { Response } from 'undici'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { configGet } from '../settings/config-service.ts'

const LONGEST_REASON = 300

/** A refused request in the server's own words, or with what to do where the model is missing. */
export async function describeRefusal(
  response: Response,
  model: string,
  prefix: string,
  statusText = '',
): Promise<VyraError> {
  const reason = reasonOf(await response.text().catch(() => '')) || statusText
  if (response.status === 404 && /\bmodel\b/i.test(reason)) return missingModel(model)
  return new VyraError(ErrorCode.LLMProcessingFailed, reason ? `${prefix}: ${reason}` : prefix)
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
  const message =
    configGet('language') === 'ko'
      ? `Ollama에 ${model} 모델이 없습니다. "ollama pull ${model}"을 실행하거나 설정 → LLM에서 다른 모델을 고르세요.`
      : `Ollama doesn't have the model ${model}. Run "ollama pull ${model}", or choose another one in Settings → LLM.`
  return new VyraError(ErrorCode.LLMModelNotFound, message)
}
