import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import type { ModelPullProgress } from '../../shared/language/types.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { patientFetch } from '../system/http-client.ts'
import { reasonOfOllama } from './ollama-refusal.ts'
import { readNdjsonLines } from './ollama-stream.ts'

interface PullLine {
  status?: string
  digest?: string
  total?: number
  completed?: number
  error?: string
}

/** Downloads a model into the server, which waits for a broken connection by itself. */
export async function pullOllamaModel(
  endpoint: string,
  modelId: string,
  signal: AbortSignal,
  onProgress: (progress: ModelPullProgress) => void,
): Promise<void> {
  try {
    const response = await patientFetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model: modelId, stream: true }),
      signal,
    })
    if (!response.ok || !response.body) {
      throw refusedPull(`Pull 실패: HTTP ${response.status}`, await response.text().catch(() => ''))
    }
    const reader = response.body.getReader()
    let isModelServer = false
    try {
      for await (const line of readNdjsonLines(reader)) {
        signal.throwIfAborted()
        const progress = parseJsonOrNull(line) as PullLine | null
        if (progress?.error) throw refusedPull(progress.error)
        isModelServer ||= progress !== null
        if (progress) onProgress(describeProgress(modelId, progress))
      }
      signal.throwIfAborted()
      // A web page, from whatever answers at this address.
      if (!isModelServer) throw refusedPull('Pull 실패: not an answer of a model server')
    } finally {
      reader.cancel().catch(() => {})
    }
  } catch (thrown) {
    if (signal.aborted) throw new VyraError(ErrorCode.LLMProcessingCancelled, `Pull cancelled: ${modelId}`)
    if (thrown instanceof VyraError) throw thrown
    throw errorFrom(thrown, ErrorCode.LLMServerUnreachable, 'Pull 실패')
  }
}

function refusedPull(message: string, words = message): VyraError {
  return new VyraError(ErrorCode.LLMServerUnreachable, message).because(reasonOfOllama(words) ?? 'error.download')
}

function describeProgress(modelId: string, { status = '', digest, total = 0, completed = 0 }: PullLine) {
  return {
    modelId,
    status,
    digest: digest ?? null,
    total,
    completed,
    percent: total > 0 ? Math.min(100, Math.floor((completed / total) * 100)) : 0,
  }
}
