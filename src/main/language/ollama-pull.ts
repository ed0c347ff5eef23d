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

/**
 * Downloads a model into the server. Models are many gigabytes, so that only standing still has a time limit: the server
 * itself would go on trying, and say over and over how much it has. It keeps that for the next try.
 */
export async function pullOllamaModel(
  endpoint: string,
  modelId: string,
  signal: AbortSignal,
  onProgress: (progress: ModelPullProgress) => void,
  stallTimeoutMs = 120_000,
): Promise<void> {
  const stall = new AbortController()
  const stop = () => stall.abort(refusedPull('Pull 실패: nothing more comes'))
  let timer = setTimeout(stop, stallTimeoutMs)
  try {
    const response = await patientFetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model: modelId, stream: true }),
      signal: AbortSignal.any([signal, stall.signal]),
    })
    if (!response.ok || !response.body) {
      throw refusedPull(`Pull 실패: HTTP ${response.status}`, await response.text().catch(() => ''))
    }
    const reader = response.body.getReader()
    let isModelServer = false
    let last = ''
    try {
      for await (const line of readNdjsonLines(reader)) {
        signal.throwIfAborted()
        const progress = parseJsonOrNull(line) as PullLine | null
        if (progress?.error) throw refusedPull(progress.error)
        isModelServer ||= progress !== null
        if (line !== last) {
          clearTimeout(timer)
          // To check what has come takes as long as it takes.
          if (progress?.status?.startsWith('pulling')) timer = setTimeout(stop, stallTimeoutMs)
        }
        last = line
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
    if (stall.signal.aborted) throw stall.signal.reason
    if (thrown instanceof VyraError) throw thrown
    throw errorFrom(thrown, ErrorCode.LLMServerUnreachable, 'Pull 실패')
  } finally {
    clearTimeout(timer)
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
