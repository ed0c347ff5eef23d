import { ErrorCode } from '../../shared/error-codes.ts'
import { type Failure, type IPCResult, unsentFailure } from '../../shared/errors.ts'

type ModelDownloadOutcome = { kind: 'succeeded' | 'cancelled' } | { kind: 'failed'; error: Failure }

interface ModelDownloadPort {
  download(modelId: string): Promise<IPCResult<unknown>>
}

interface ModelDownloadView {
  started(modelId: string): void
  succeeded(modelId: string): void
  cancelled(modelId: string): void
  failed(modelId: string, error: Failure): void
}

/** However the request ends, `started` is followed by exactly one of the other three. */
export async function runModelDownload(
  modelId: string,
  port: ModelDownloadPort,
  view: ModelDownloadView,
): Promise<ModelDownloadOutcome> {
  view.started(modelId)
  const outcome = classifyModelDownloadResult(await port.download(modelId).catch((thrown: unknown) => ({ thrown })))
  if (outcome.kind === 'failed') view.failed(modelId, outcome.error)
  else view[outcome.kind](modelId)
  return outcome
}

function classifyModelDownloadResult(result: IPCResult<unknown> | { thrown: unknown }): ModelDownloadOutcome {
  if ('thrown' in result) return { kind: 'failed', error: unsentFailure(result.thrown) }
  if (result.success) return { kind: 'succeeded' }
  const { error } = result
  return error.code === ErrorCode.STTModelDownloadCancelled ? { kind: 'cancelled' } : { kind: 'failed', error }
}

/** A late answer for an earlier download must not clear the marker of a later one. */
export function releaseIfCurrent(current: string | null, finished: string): string | null {
  return current === finished ? null : current
}
