import type { ClientRequest } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'

const LONGEST_SILENCE_MS = 60_000

interface RequestingUpdater {
  httpExecutor: { createRequest(...values: unknown[]): ClientRequest }
}

/**
 * The library's own limit watches sockets, which requests of this shell don't show. A check that never ends would hold
 * up all later ones.
 */
export function giveUpSilentServers(updater: object): void {
  const { httpExecutor } = updater as RequestingUpdater
  const createRequest = httpExecutor.createRequest.bind(httpExecutor)
  httpExecutor.createRequest = (...values) => {
    const request = createRequest(...values)
    const timer = setTimeout(() => {
      request.emit('error', new VyraError(ErrorCode.AppUpdateFailed, 'The server is silent').because('error.timeout'))
      request.abort()
    }, LONGEST_SILENCE_MS)
    const stop = () => clearTimeout(timer)
    // "close" comes as soon as the request is sent.
    request.on('response', (response) => {
      response.on('data', () => timer.refresh())
      response.on('end', stop)
    })
    // After a redirect another request has the same promise to keep.
    request.on('redirect', stop)
    request.on('error', stop)
    return request
  }
}
