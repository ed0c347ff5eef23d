import { cleanDictatedText } from '../../shared/dictation/dictation-cleaner.ts'
import { BETWEEN_WORDS, joinedTo } from '../../shared/dictation/joined-text.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { createFsRecordingStore } from '../audio/recording-store.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { isZaredSessionClaimed } from '../dictation-templates/voice-text-routing.ts'
import { getDictionaryService } from '../dictionary/dictionary-service.ts'
import { getTranscriptGlossaryService } from '../dictionary/transcript-glossary-service.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { getZaredCommandService } from '../instructions/zared-command-service.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { getScreenContextService } from '../screen-context/screen-context-service.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { configGet } from '../settings/config-service.ts'
import { getSTTManager } from '../speech/stt-manager.ts'
import { LONGEST_HOLD_MS } from '../system/key-state.ts'
import { dictationLanguage } from './dictation-language.ts'
import type { DictationPorts, DictationText } from './dictation-ports.ts'
import { notingRecordings } from './interrupted-dictations.ts'
import { keepFailedDictation } from './session-persistence.ts'
import { isPasswordFocused, isTextSelected, noteWritten, readTextAhead, textAroundCaret } from './text-around-caret.ts'
import { ZaredModeService } from './zared-mode-service.ts'

const dictationText: DictationText = {
  sttHint: () => getTranscriptGlossaryService().sttHint(''),
  correctDictionary: (text) => getDictionaryService().applyDictionaryCorrections(text).text,
  correctLearned: async (text) => (await getTranscriptGlossaryService().correctLearned(text)).text,
  correct: (text) => getTranscriptGlossaryService().correct(text).text,
  clean: (text, language) => cleanDictatedText(text, language || undefined),
  matchCommand(text, always) {
    const commands = getZaredCommandService()
    if (!always && !commands.isEnabled()) return null
    const { matched, instructionId, cleanedText } = commands.match(text)
    return matched && instructionId ? { instructionId, cleanedText } : null
  },
}

function createPorts(): DictationPorts {
  const screen = getScreenContextService()
  return {
    speech: getSTTManager(),
    keys: getKeyBindingService(),
    capture: getAudioCaptureService(),
    recordings: notingRecordings(createFsRecordingStore()),
    text: dictationText,
    language: dictationLanguage,
    screen: {
      isEnabled: () => screen.isEnabled(),
      windowContext: async () => (await screen.captureContext(false)).context,
      selectedText: async (options) => screen.captureSelectedText({ ...options, isSelected: await isTextSelected() }),
      buildPrompt: (context, text) => screen.buildContextPrompt(context, text),
    },
    output: {
      isAutomatic: () => configGet('autoInsert'),
      isSecret: async () => configGet('autoInsert') && (await isPasswordFocused()),
      async insert(text, { isAnswer }) {
        let joined = text
        await getTextInsertService().insertText(text, configGet('insertMethod'), {
          longestHoldMs: LONGEST_HOLD_MS,
          async join(isFollowed) {
            // A password can't be selected to be read.
            if (isAnswer) return { text, isSecret: false }
            const around = isFollowed ? { ...BETWEEN_WORDS, isPassword: false } : await textAroundCaret()
            joined = joinedTo(around, text)
            return { text: joined, isSecret: around.isPassword }
          },
        })
        noteWritten(joined)
      },
      isClaimed: isZaredSessionClaimed,
    },
    captions: getCaptionService(),
    meetings: getMeetingModeService(),
    keepFailedDictation,
    sttLanguage() {
      const language = configGet('sttLanguage')
      return language === 'auto' ? undefined : language
    },
  }
}

let service: ZaredModeService | undefined

export function getZaredModeService(): ZaredModeService {
  if (!service) {
    service = new ZaredModeService(createPorts())
    // Browsers describe their fields only some time after they were first asked: a password's would pass for a text's.
    service.on('listening', () => void (configGet('autoInsert') && getUiaContextService().getSnapshot()))
    service.on('phase', ({ phase }) => void (phase === 'thinking' && configGet('autoInsert') && readTextAhead()))
  }
  return service
}
