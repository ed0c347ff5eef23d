import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const MAX_CLAIMED_SESSIONS = 32

interface ZaredText {
  sessionId: string
  text: string
}

/** Takes a finished dictation for itself by answering true; it is then not inserted. */
type ZaredTextSink = (dictation: ZaredText) => boolean

const log = getLogger('zared-text-routing')
const sinks: ZaredTextSink[] = []
const claimed: string[] = []

export function registerZaredTextSink(sink: ZaredTextSink): () => void {
  sinks.push(sink)
  return () => {
    const index = sinks.indexOf(sink)
    if (index >= 0) sinks.splice(index, 1)
  }
}

/** Offers a finished dictation to those who wait for one; each session is offered once. */
export function routeCompletedZaredText(sessionId: string, text: string): boolean {
  if (isZaredSessionClaimed(sessionId)) return true
  const taken = [...sinks].some((sink) => {
    try {
      return sink({ sessionId, text })
    } catch (thrown) {
      log.warn(`Zared text sink failed: ${causeOf(thrown)}`)
      return false
    }
  })
  if (!taken) return false
  claimed.push(sessionId)
  if (claimed.length > MAX_CLAIMED_SESSIONS) claimed.shift()
  return true
}

export function isZaredSessionClaimed(sessionId: string): boolean {
  return claimed.includes(sessionId)
}
