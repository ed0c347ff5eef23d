import type {
  ScreenOcrAction,
  ScreenOcrAnswer,
  ScreenOcrResponse,
} from '../../../shared/screen-reading/overlay-messages.ts'
import { send } from '../page.ts'
import { capture } from './capture.ts'

const CLOSED: ScreenOcrAnswer = { ok: false, error: 'invalid' }

/** Never begins anew, so that a late answer can't be taken for a newer request's. */
let nextId = 1
const pending = new Map<number, (answer: ScreenOcrAnswer) => void>()

/** Has the main process do something with the open capture. */
export function request(action: ScreenOcrAction): Promise<ScreenOcrAnswer> {
  const { sessionId } = capture
  if (!sessionId) return Promise.resolve(CLOSED)
  const requestId = nextId++
  return new Promise((resolve) => {
    pending.set(requestId, resolve)
    send('screenOcr:request', { sessionId, requestId, request: action })
  })
}

export function settle({ requestId, ...answer }: ScreenOcrResponse): void {
  pending.get(requestId)?.(answer)
  pending.delete(requestId)
}

/** The capture that they belong to is gone, and no answer will come. */
export function settleAll(): void {
  for (const resolve of pending.values()) resolve(CLOSED)
  pending.clear()
}
