import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import { type SharedMicrophone, shareMicrophone } from '../audio/shared-microphone.ts'
import {
  getTranscriptGlossaryService,
  type TranscriptGlossaryService,
} from '../dictionary/transcript-glossary-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLocalLLMService, type LocalLLMService } from '../language/local-llm-service.ts'
import { getSoundEffectService } from '../sounds/sound-effect-service.ts'
import { getLocalSTTService, type LocalSTTService } from '../speech-engine/local-stt-service.ts'
import { hideCaptionOverlay, sendToCaptionOverlay, showCaptionOverlay } from '../windows/caption-overlay.ts'
import { keepCaptions, noteCaptions } from './caption-records.ts'

/** The other subsystems, as far as live captions need them. */
export interface CaptionPorts {
  engine: Pick<LocalSTTService, 'initialize' | 'ensureAuxModel' | 'releaseAuxModel' | 'transcribe'>
  glossary: Pick<TranscriptGlossaryService, 'correct' | 'promptSection'>
  model: Pick<LocalLLMService, 'isAvailable' | 'generate'>
  microphone(): SharedMicrophone
  overlay: { show(): void; hide(): void; send: typeof sendToCaptionOverlay }
  tellMainWindow: typeof safeSendToRenderer
  play(sound: 'recording-start' | 'recording-stop'): void
  /** What a session has said so far, */
  note: typeof noteCaptions
  /** and all of it, for the records. */
  keep: typeof keepCaptions
}

export type HeardByBoth = HeardByPopup & Parameters<typeof safeSendToRenderer>[0]

export function createCaptionPorts(): CaptionPorts {
  return {
    engine: getLocalSTTService(),
    glossary: {
      correct: (text) => getTranscriptGlossaryService().correct(text),
      promptSection: (text) => getTranscriptGlossaryService().promptSection(text, true),
    },
    model: getLocalLLMService(),
    microphone: shareMicrophone,
    overlay: { show: showCaptionOverlay, hide: hideCaptionOverlay, send: sendToCaptionOverlay },
    tellMainWindow: safeSendToRenderer,
    play: (sound) => getSoundEffectService().play(sound),
    note: noteCaptions,
    keep: keepCaptions,
  }
}
