import { EventEmitter } from 'node:events'
import type {
  CaptionOverlayConfig,
  CaptionOwner,
  CaptionSessionSummary,
  CaptionState,
} from '../../shared/captions/captions.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'

interface CaptionEvents {
  'session-saved': [summary: CaptionSessionSummary]
}

/** Live captions aren't part of this version: a start fails and says so. */
export class CaptionService extends EventEmitter<CaptionEvents> {
  getState(): CaptionState {
    return 'inactive'
  }
  getOwner(): CaptionOwner | null {
    return null
  }
  getConfig(): CaptionOverlayConfig {
    return { fontSize: 18, opacity: 0.85, maxLines: 3, autoClearMs: 5000, audioSource: 'mic' }
  }
  async start(): Promise<void> {
    throw new VyraError(ErrorCode.CaptionStartFailed, 'Live captions are not available in this version')
  }
  async stop(_owner?: CaptionOwner): Promise<CaptionSessionSummary | null | false> {
    return null
  }
  dispose(): void {
    this.removeAllListeners()
  }
}

let service: CaptionService | undefined
export function getCaptionService(): CaptionService {
  service ??= new CaptionService()
  return service
}
