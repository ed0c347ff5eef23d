import { setImmediate as immediately } from 'node:timers/promises'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { askForMicrophone } from '../audio/microphone-access.ts'
import { disposeAudioHandlers } from '../audio/requests.ts'
import { keepInterruptedCaptions } from '../captions/caption-records.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { getCloudSyncService } from '../cloud/cloud-sync-service.ts'
import { emptyWriteAheadLog, isDatabaseOpen, onDatabaseSetAside } from '../data/database.ts'
import { keepInterruptedDictations } from '../dictation/interrupted-dictations.ts'
import { getDictationTemplateService } from '../dictation-templates/dictation-template-service.ts'
import { getTranscriptGlossaryService } from '../dictionary/transcript-glossary-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { getZaredCommandService } from '../instructions/zared-command-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { answerHeldRequests } from '../ipc/handle.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { keepMenusClosed } from '../keys/menu-keys.ts'
import { keepTypingMode } from '../keys/typing-mode.ts'
import { finishDocumentRemovals } from '../knowledge/chunk-store.ts'
import { disposeLocalLLMService, startLocalLLMAvailability } from '../language/local-llm-service.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { finishMeetingRemovals } from '../meetings/meeting-removal.ts'
import { getMissingWords } from '../meetings/missing-words.ts'
import { getMeetingDocTemplateService } from '../meetings/model-work/meeting-doc-template-service.ts'
import { getMeetingSummaryService } from '../meetings/model-work/meeting-summary-service.ts'
import { markSpeakersByVoice } from '../meetings/model-work/speaker-diarization.ts'
import { finishRemovals } from '../records/history-deletion.ts'
import { initScreenOcr } from '../screen-reading/screen-ocr-wiring.ts'
import { configGet } from '../settings/config-service.ts'
import { getSoundEffectService } from '../sounds/sound-effect-service.ts'
import { getSTTManager } from '../speech/stt-manager.ts'
import { disposeLocalSTTServiceIfStarted } from '../speech-engine/local-stt-service.ts'
import { getLogger } from '../system/logger.ts'
import { getIsQuitting } from '../system/run-state.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { onDocumentSetAside } from '../system/stored-document.ts'
import { freeLeftKeysOnX11 } from '../system/x11/typing.ts'
import { getUpdateService } from '../updates/update-service.ts'
import { firstWindowShown } from '../windows/main-window.ts'
import { getAutoLaunchService } from './auto-launch.ts'
import { connectCloudAccount } from './cloud-wiring.ts'
import { tellOfDamagedDatabase, tellOfDamagedDocument } from './damaged-files.ts'
import { initZaredMode } from './dictation-wiring.ts'
import { watchHands } from './free-hands.ts'
import { announceNewDays } from './new-day.ts'
import { initPopupWindows } from './popup-wiring.ts'
import { registerAllIpcHandlers } from './register-all.ts'
import { followScreenReader } from './screen-reader.ts'
import { initConfigEffects } from './settings-effects.ts'
import { initInputIntelligence } from './typing-wiring.ts'
import { criticalStep, type StartupStep, step } from './window-steps.ts'

const log = getLogger('bootstrap')

const STEPS: readonly StartupStep[] = [
  step('cloud-account', connectCloudAccount),
  step('damage', () => {
    onDatabaseSetAside(tellOfDamagedDatabase)
    onDocumentSetAside(tellOfDamagedDocument)
  }),
  step('config-effects', initConfigEffects),
  criticalStep('ipc-handlers', () => {
    registerAllIpcHandlers()
    answerHeldRequests()
  }),
  step('custom-instructions', () => getCustomInstructionService().initialize()),
  step('zared-commands', () => {
    getZaredCommandService().initialize()
    getZaredCommandService().initDefaultKeywords()
  }),
  // Before anyone signs in: an account takes the forms from before it only if they are there to follow it.
  step('dictation-templates', () => void getDictationTemplateService()),
  step('sound-effects', () => getSoundEffectService().initialize()),
  step('auto-launch', () => getAutoLaunchService().syncWithConfig()),
  step('popup-windows', initPopupWindows),
  step('microphone-access', askForMicrophone),
  step('key-bindings', () => {
    const keys = getKeyBindingService()
    keepMenusClosed(keys)
    keepTypingMode(keys)
    keys.loadFromConfig()
    keys.start()
  }),
  step('left-keys', () => process.platform === 'linux' && freeLeftKeysOnX11()),
  step('screen-ocr', () => disposeAtQuit('screen-ocr', initScreenOcr())),
  step('input-intelligence', initInputIntelligence),
  step('zared-mode', initZaredMode),
  step('stt-warmup', warmUpSpeechEngine),
  // While the page is being drawn, which then says at once whether there is a language model.
  step('llm-polling', () => void startLocalLLMAvailability()),
  step('recording-removals', finishRemovals),
  step('meeting-removals', finishMeetingRemovals),
  step('document-removals', finishDocumentRemovals),
  step('interrupted-dictations', keepInterruptedDictations),
  step('interrupted-captions', keepInterruptedCaptions),
  step('microphone', () => void firstWindowShown().then(() => getIsQuitting() || getAudioCaptureService().prepare())),
  step('meeting-summary-wiring', summariseCaptionSessions),
  step('meeting-mode', () => {
    const meetings = getMeetingModeService()
    const captions = getCaptionService()
    meetings.on('session-completed', ({ id }) => void markSpeakers(id))
    disposeAtQuit('caption', () => captions.dispose())
    disposeAtQuit('meeting-mode', () => meetings.shutdown())
    getMeetingDocTemplateService()
  }),
  step('cloud-sync', restoreCloudSession),
  step('auto-update', () => {
    const updates = getUpdateService()
    updates.untilHandsAreFree = watchHands()
    updates.on('status-changed', (status) => safeSendToRenderer('appUpdate:statusChanged', status))
    updates.initialize()
    disposeAtQuit('auto-update', () => updates.dispose())
  }),
  step('new-days', announceNewDays),
  step('screen-reader', followScreenReader),
]

/** In this order. The shell opens the window in between, which else waits for all of them. */
export const SERVICE_STEPS: readonly StartupStep[] = STEPS.map(({ start, ...rest }) => ({
  ...rest,
  async start() {
    await start()
    await immediately()
  },
}))

/** Before any step, so that they are disposed last. They never create a service that the run didn't need. */
export function registerCoreShutdownSteps(): void {
  // What was changed, and not only what was deleted, is readable there in its old form.
  disposeAtQuit('database-log', () => isDatabaseOpen() && emptyWriteAheadLog())
  disposeAtQuit('audio-test', disposeAudioHandlers)
  disposeAtQuit('local-llm', disposeLocalLLMService)
  disposeAtQuit('local-stt', disposeLocalSTTServiceIfStarted)
}

function disposeAtQuit(name: string, dispose: () => unknown) {
  getShutdownRegistry().register({ name, dispose })
}

function warmUpSpeechEngine() {
  getSTTManager().dictationOptions = () => ({
    language: configGet('sttLanguage'),
    initialPrompt: getTranscriptGlossaryService().sttHint('', false),
  })
  const provider = configGet('sttProvider')
  if (provider !== 'local') {
    log.info(`[bootstrap] skipping local STT warmup (active provider: ${provider})`)
    return
  }
  firstWindowShown()
    .then(() => (getIsQuitting() ? undefined : getSTTManager().warmUpLocal()))
    .catch((failure: unknown) => log.warn('STT warmup scheduling failed:', failure))
}

function summariseCaptionSessions() {
  try {
    const summaries = getMeetingSummaryService()
    getCaptionService().on('session-saved', (session) => {
      if (isMeetingActive()) {
        log.info('Skipping auto meeting summary: meeting mode active')
        return
      }
      summaries
        .onCaptionSessionSaved(session)
        .catch((failure: unknown) => log.warn('Auto meeting summary failed:', failure))
    })
  } catch (thrown) {
    log.warn('Meeting summary wiring failed:', thrown)
  }
}

/** Where the settings ask for it, once all words are there. */
async function markSpeakers(sessionId: string): Promise<void> {
  if (!configGet('diarizationEnabled')) return
  try {
    await getMissingWords().write()
    await markSpeakersByVoice(sessionId)
  } catch (thrown) {
    log.warn('Speakers of a meeting could not be told apart:', thrown)
  }
}

function isMeetingActive(): boolean {
  try {
    return getMeetingModeService().isMeetingModeActive()
  } catch {
    return false
  }
}

async function restoreCloudSession() {
  await getCloudSyncService().init()
  try {
    getMeetingModeService().recoverInterruptedSessions()
    getMissingWords().writeSoon()
  } catch (thrown) {
    log.warn('Interrupted meeting recovery failed:', thrown)
  }
}
