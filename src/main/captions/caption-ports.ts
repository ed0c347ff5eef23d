import { app } from 'electron'
import type { CaptionSessionSummary } from '../../shared/captions/captions.ts'
import type { HeardByPopup } from '../../shared/ipc/popup-api.ts'
import { countWords } from '../../shared/records/word-count.ts'
import { type CaptureLease, getAudioCaptureService } from '../audio/audio-capture-service.ts'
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

/** The other subsystems, as far as live captions need them. */
export interface CaptionPorts {
  engine: Pick<LocalSTTService, 'initialize' | 'ensureAuxModel' | 'releaseAuxModel' | 'transcribe'>
  glossary: Pick<TranscriptGlossaryService, 'sttHint' | 'correct' | 'promptSection'>
  model: Pick<LocalLLMService, 'isAvailable' | 'generate'>
  microphone(): CaptionMicrophone
  overlay: { show(): void; hide(): void; send: typeof sendToCaptionOverlay }
  tellMainWindow: typeof safeSendToRenderer
  play(sound: 'recording-start' | 'recording-stop'): void
  /** Keeps a session in the records; answers the record's id. */
  keep(session: Pick<CaptionSessionSummary, 'segments' | 'totalDurationMs'>): string
}

export type HeardByBoth = HeardByPopup & Parameters<typeof safeSendToRenderer>[0]

export function createCaptionPorts(): CaptionPorts {
  return {
    engine: getLocalSTTService(),
    glossary: {
      sttHint: (base) => getTranscriptGlossaryService().sttHint(base),
      correct: (text) => getTranscriptGlossaryService().correct(text),
      promptSection: () => getTranscriptGlossaryService().promptSection(),
    },
    model: getLocalLLMService(),
    microphone: sharedMicrophone,
    overlay: { show: showCaptionOverlay, hide: hideCaptionOverlay, send: sendToCaptionOverlay },
    tellMainWindow: safeSendToRenderer,
    play: (sound) => getSoundEffectService().play(sound),
    keep: keepCaptionSession,
  }
}

/** One hold on the capture that dictations, meetings and tests use as well. */
function sharedMicrophone(): CaptionMicrophone {
  const capture = getAudioCaptureService()
  let lease: Promise<CaptureLease> | undefined
  return {
    onChunk(listener) {
      const onData = ({ buffer }: { buffer: Uint8Array }) => listener(buffer)
      capture.on('audio-data', onData)
      return () => capture.off('audio-data', onData)
    },
    async start() {
      lease = capture.acquire()
      await lease
    },
    async stop() {
      // A start that failed has told its caller and left nothing to give back.
      const held = await lease?.catch(() => undefined)
      await held?.release()
    },
  }
}

function keepCaptionSession({ segments, totalDurationMs }: Parameters<CaptionPorts['keep']>[0]): string {
  const originalText = segments.map(({ text }) => text).join(' ')
  return getHistoryService().create({
    originalText,
    mode: 'caption',
    status: 'completed',
    duration: totalDurationMs / 1000,
    wordCount: countWords(originalText),
    sttModel: configGet('sttModelId'),
    appVersion: app.getVersion(),
  }).id
}
