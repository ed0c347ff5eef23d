import { app } from 'electron'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import {
  getTranscriptGlossaryService,
  type TranscriptGlossaryService,
} from '../dictionary/transcript-glossary-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLocalLLMService, type LocalLLMService } from '../language/local-llm-service.ts'
import { getHistoryService } from '../records/history-service.ts'
import { configGet } from '../settings/config-service.ts'
import { getSoundEffectService } from '../sounds/sound-effect-service.ts'
import { getLocalSTTService, type LocalSTTService } from '../speech-engine/local-stt-service.ts'
import { hideCaptionOverlay, sendToCaptionOverlay, showCaptionOverlay } from '../windows/caption-overlay.ts'
import type { CaptionMicrophone } from './caption-audio-sources.ts'
import { shareMicrophone } from './shared-microphone.ts'

/** The other subsystems, as far as live captions need them. */
export interface CaptionPorts {
  engine: Pick<LocalSTTService, 'initialize' | 'ensureAuxModel' | 'releaseAuxModel' | 'transcribe'>
  glossary: Pick<TranscriptGlossaryService, 'correct' | 'promptSection'>
  model: Pick<LocalLLMService, 'isAvailable' | 'generate'>
  microphone(): CaptionMicrophone
  overlay: { show(): void; hide(): void; send: typeof sendToCaptionOverlay }
  tellMainWindow: typeof safeSendToRenderer
  play(sound: 'recording-start' | 'recording-stop'): void
  /** Keeps a session in the records; answers the record's id. */
  keep(said: { text: string; wordCount: number; durationSec: number }): string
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
    keep: keepCaptionSession,
  }
}

function keepCaptionSession({ text, wordCount, durationSec }: Parameters<CaptionPorts['keep']>[0]): string {
  return getHistoryService().create({
    originalText: text,
    mode: 'caption',
    status: 'completed',
    duration: durationSec,
    wordCount,
    sttModel: configGet('sttModelId'),
    appVersion: app.getVersion(),
  }).id
}
