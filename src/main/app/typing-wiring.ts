import { app } from 'electron'
import { isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { initTypoCorrectionService, type TypoCorrectionDeps } from '../correction/typo-correction-service.ts'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { setWordCheck } from '../dictionary/transcript-glossary-service.ts'
import { type FieldEdit, type FieldEditor, setFieldEditor } from '../insertion/field-editor.ts'
import { placeOf, setFieldReader } from '../insertion/focused-place.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { onPlainEscape } from '../keys/plain-escape.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { configGet } from '../settings/config-service.ts'
import { getLocalSTTService } from '../speech-engine/local-stt-service.ts'
import {
  createWindowSuggestionOverlayView,
  SuggestionOverlayPresenter,
} from '../suggestions/suggestion-overlay-presenter.ts'
import { getSuggestionService } from '../suggestions/suggestion-service.ts'
import { focusedWindowCaughtUp } from '../system/focused-window.ts'
import { getForegroundWindowInfo, getLastNativeInputTick } from '../system/foreground-window.ts'
import { keysHeardUntil, tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { trackModifierKeys } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import { getIsQuitting } from '../system/run-state.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { followTyping, restTyping } from '../system/typing-gap.ts'
import { isExcludedByUser } from '../typing/foreground-watch.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { getPersonalGraphService } from '../typing/personal-graph-service.ts'
import { firstWindowShown } from '../windows/main-window.ts'

const WARM_UP_DELAY_MS = 5000
const log = getLogger('bootstrap')

/** Joins observation, typo correction and suggestions, which don't know each other. */
export function initInputIntelligence(): void {
  const observer = getInputTelemetryService()
  const suggestions = getSuggestionService()
  setTimeout(() => {
    getTextInsertService()
      .warmUp()
      .catch((failure: unknown) => log.warn('Keyboard backend warm-up failed:', failure))
    if (observer.isRunning) typoCorrection.warmUp()
  }, WARM_UP_DELAY_MS).unref()

  const typoCorrection = initTypoCorrectionService(typoCorrectionPorts())
  typoCorrection.on('corrected', () => {
    if (suggestions.isPresentationActive) suggestions.dismiss('stale')
  })
  suggestions.setTypoProposer({
    propose: (context, signal, options) => typoCorrection.propose(context, signal, options),
  })

  setWordCheck((words) => typoCorrection.areWords(words))

  const dictation = getZaredModeService()
  // Whoever speaks isn't waiting for a suggestion, which would lie beside what is being heard.
  const suggestOn = (context: TypedContext) => {
    if (!dictation.isActive) suggestions.handleTypingContext(context)
  }
  typoCorrection.on('settled', ({ context }) => {
    // An accepted suggestion may have changed the text since, and goes on by itself.
    if (context.inputRevision === observer.inputRevision) suggestOn(context)
  })
  // Typo correction sees every text first: what it is about to change is nothing to suggest on.
  observer.on('typed-context', (context) => {
    if (typoCorrection.handleTypingContext(context) === 'pass') suggestOn(context)
  })
  dictation.on('session-started', () => {
    suggestions.dismiss('stale')
    restTyping()
  })
  observer.on('excluded-app', () => suggestions.dismiss('excluded-app'))
  observer.on('texts-deleted', () => typoCorrection.forgetTexts())
  observer.on('state-changed', (state) => safeSendToRenderer('inputTelemetry:stateChanged', state))
  observer.on('activity', (activity) => safeSendToRenderer('inputTelemetry:activity', activity))

  announceInsertions()
  presentSuggestions()
  followSuggestionKeys()

  tryAcquireGlobalInputHook()
  trackModifierKeys()
  followTyping()
  onPlainEscape('suggestions', () => {
    const isShown = suggestions.isOverlayOrCaptureActive
    if (isShown) suggestions.dismiss('dismissed')
    return isShown
  })

  if (configGet('inputTelemetryEnabled') || configGet('suggestionEnabled')) {
    app.setAccessibilitySupportEnabled(true)
    log.info('[bootstrap] accessibility tree enabled for UIA context capture')
  }
  setFieldReader(readForInsertion)
  if (process.platform === 'linux') setFieldEditor(fieldEditor)
  observer.start()
  // Else nothing would help with the first words. On Linux it can't read browsers that were started before it.
  if (process.platform !== 'darwin' && observer.isRunning) {
    firstWindowShown()
      .then(() => (getIsQuitting() ? undefined : getLocalSTTService().ensureSidecar()))
      .catch((failure: unknown) => log.warn('The reader of text fields does not start:', failure))
  }

  const shutdown = getShutdownRegistry()
  shutdown.register({ name: 'typo-correction', dispose: () => typoCorrection.dispose() })
  shutdown.register({ name: 'suggestion', dispose: () => suggestions.dispose() })
  shutdown.register({ name: 'input-telemetry', dispose: () => observer.dispose() })
}

const editField = (step: Record<string, string>) => getUiaContextService().editField(step)
/** For steps that must not be left out because a program stands still just then. */
const editFieldOnceAwake = async (step: Record<string, string>) => {
  const answer = await editField(step)
  if (answer !== null) return answer
  await focusedWindowCaughtUp()
  return editField(step)
}
const fieldEditor: FieldEditor = {
  replace: async (from, to) => ((await editField({ step: 'replace', from, to })) as FieldEdit | null) || 'refused',
  noteSelection: async () => (await editFieldOnceAwake({ step: 'note selection' })) === true,
  restoreSelection: async () => void (await editFieldOnceAwake({ step: 'restore selection' })),
  select: async (from) => (await editField({ step: 'select', from })) === true,
  awaits: async (to) => (await editField({ step: 'await', to })) === true,
  shows: async (end) => (await editField({ step: 'look', to: end })) === true,
  unselect: async () => void (await editField({ step: 'unselect' })),
}

async function readForInsertion(): Promise<FocusSnapshot | null> {
  const { appName = null, processId } = getForegroundWindowInfo() ?? {}
  // On Windows some editors describe their text as if nothing could be written there, but they know their terminals.
  const seeksTerminal = process.platform !== 'linux'
  if (seeksTerminal && !isTerminalOrDeveloperSurface(appName)) return null
  if (!getInputTelemetryService().isRunning || isExcludedByUser(appName)) return null
  const snapshot = await getUiaContextService().getSnapshot()
  if (snapshot.processId !== processId || (seeksTerminal && placeOf(snapshot) !== 'terminal')) return null
  return snapshot
}

/** A dictation, a chosen record, a model's answer: what the program writes must not be learned as the user's typing. */
function announceInsertions() {
  let withdraw = () => {}
  getTextInsertService()
    .on('insert-started', ({ text }) => {
      withdraw = getInputTelemetryService().expectProgrammaticInsert(text)
    })
    .on('insert-completed', () => {
      withdraw = () => {}
    })
    .on('insert-failed', () => withdraw())
}

function presentSuggestions() {
  const suggestions = getSuggestionService()
  const presenter = new SuggestionOverlayPresenter({
    view: createWindowSuggestionOverlayView(),
    setPresentationActive: (active) => getInputTelemetryService().setSuggestionPresentationActive(active),
    warn: (text) => log.warn(text),
  })
  const captureKeys = () => getKeyBindingService().setSuggestionCaptureActive(suggestions.isOverlayOrCaptureActive)

  suggestions.on('updated', (state) => {
    presenter.onUpdated(state)
    captureKeys()
    safeSendToRenderer('suggestion:updated', state)
  })
  suggestions.on('cleared', (event) => {
    presenter.onCleared()
    captureKeys()
    safeSendToRenderer('suggestion:cleared', event)
  })
  suggestions.on('state-changed', (state) => {
    captureKeys()
    safeSendToRenderer('suggestion:stateChanged', state)
  })
}

function followSuggestionKeys() {
  const suggestions = getSuggestionService()
  const accept = (options?: { wordOnly: boolean }) => {
    suggestions
      .accept(undefined, options)
      .catch((failure: unknown) => log.warn('Accepting a suggestion failed:', failure))
  }
  const actions: Record<string, () => void> = {
    'suggestion-accept': () => accept(),
    'suggestion-accept-word': () => accept({ wordOnly: true }),
    'suggestion-next': () => suggestions.next(),
    'suggestion-prev': () => suggestions.previous(),
    'suggestion-dismiss': () => suggestions.dismiss('dismissed'),
  }
  getKeyBindingService().on('triggered', ({ actionId, type }) => {
    if (type === 'pressed') actions[actionId]?.()
  })
}

function typoCorrectionPorts(): TypoCorrectionDeps {
  const observer = getInputTelemetryService()
  return {
    async replaceBeforeCaret(deleteCount, text, options = {}) {
      const usesKeyboard = process.platform === 'win32' || configGet('insertMethod') === 'keyboard'
      let baseLength: number | undefined
      const { success } = await getTextInsertService().replaceBeforeCaret(
        deleteCount,
        text,
        usesKeyboard ? 'keyboard' : 'clipboard',
        {
          ...options,
          keysKnownUntil: keysHeardUntil,
          beforeApply(keys) {
            options.beforeApply?.(keys)
            // Keys typed since the replacement was asked for count as well.
            baseLength = observer.currentTerminalPrefixLength()
          },
        },
      )
      if (success) observer.applyProgrammaticReplacement(deleteCount, text, baseLength)
      return success
    },
    lastKeyAt: () => observer.lastKeyAt,
    inputRevision: () => observer.inputRevision,
    nativeInputTick: () => getLastNativeInputTick(),
    expectProgrammaticKeys: (count) => observer.expectProgrammaticKeys(count),
    expectProgrammaticInsert: (text) => observer.expectProgrammaticInsert(text, { isMend: true }),
    foregroundHandle: () => getForegroundWindowInfo()?.hwnd ?? null,
    readAgain: () => observer.readAgain(),
    recentTexts: () => getPersonalGraphService().listRecentTexts(),
    warmModel: () => getSuggestionService().warmModel(),
    generate: (prompt, options) => getLocalLLMService().streamGenerate(prompt, { ...options, temperature: 0 }),
  }
}
