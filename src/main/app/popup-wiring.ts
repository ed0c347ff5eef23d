import { globalShortcut, nativeTheme } from 'electron'
import { inUserLanguage } from '../../shared/instructions/builtin-instructions.ts'
import type { CommandChoice } from '../../shared/popups/payloads.ts'
import { classifyKeyStroke, isTypingKind } from '../../shared/typing/key-kinds.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { insertOrOffer } from '../insertion/insert-or-offer.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { listen } from '../ipc/handle.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { onPlainEscape, pressEscape } from '../keys/plain-escape.ts'
import { getHistoryService } from '../records/history-service.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { setAndTell } from '../settings/set-and-tell.ts'
import { onGlobalInput, tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { uiohookCodeToVk } from '../system/key-codes.ts'
import { getLogger } from '../system/logger.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'
import { commandPicker, historyPicker, onPickerLost, showCommandPicker, showHistoryPicker } from '../windows/pickers.ts'
import { PopupNavigationController } from '../windows/popup-navigation.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { reapplyThemeToAllPopups } from '../windows/popup-window-factory.ts'
import { pointerToDip } from '../windows/screen-geometry.ts'
import { isScreenOcrOverlayVisible } from '../windows/screen-ocr-overlay.ts'

const HISTORY_PICKER_ENTRIES = 10
/** So many are looked through for them. */
const HISTORY_PICKER_SEARCHED = 100

const log = getLogger('bootstrap')

/** Joins the pickers to their hotkeys, to clicks elsewhere and to their pages, and popups to the system's appearance. */
export function initPopupWindows(): void {
  const shutdown = getShutdownRegistry()

  const followSystemTheme = () => {
    if (configGet('theme') === 'auto') reapplyThemeToAllPopups()
  }
  nativeTheme.on('updated', followSystemTheme)
  shutdown.register({
    name: 'popup-native-theme',
    dispose: () => nativeTheme.removeListener('updated', followSystemTheme),
  })

  // The first look at the devices is slow; the first dictation shouldn't wait for it.
  getAudioCaptureService()
    .getDevices()
    .catch(() => {})

  const controller = createPopupNavigationController()
  shutdown.register({ name: 'popup-navigation', dispose: () => controller.dispose() })
  onPickerLost((kind) => {
    if (controller.owner === kind) controller.dismiss(kind)
  })

  const releaseHook = tryAcquireGlobalInputHook()
  const stopHearingClicks = onGlobalInput('mousedown', (press) => {
    if (controller.owner) controller.handlePointerDown(pointerToDip(press))
  })
  // Its hotkey may be meant for the other program, to paste without formatting. Digits and Enter are the picker's own.
  const stopHearingTyping = onGlobalInput('keydown', ({ keycode, ctrlKey, altKey, metaKey, shiftKey }) => {
    const held = { ctrl: !!ctrlKey, alt: !!altKey, meta: !!metaKey, shift: !!shiftKey }
    const kind = classifyKeyStroke(uiohookCodeToVk(keycode) ?? 0, held)
    if (isTypingKind(kind) && kind !== 'digit') controller.close()
  })
  const stopHearingEscape = onPlainEscape('picker', () => controller.close())
  shutdown.register({
    name: 'popup-click-hook',
    dispose() {
      stopHearingClicks()
      stopHearingTyping()
      stopHearingEscape()
      releaseHook()
    },
  })

  getKeyBindingService().on('triggered', ({ type, actionId }) => {
    // The frozen screen has uses of its own for the same keys.
    if (type !== 'pressed' || isScreenOcrOverlayVisible()) return
    if (actionId === 'screen-ocr' && controller.owner) controller.dismiss(controller.owner)
    if (actionId === 'history-popup') controller.toggle('history')
    if (actionId === 'command-popup') controller.toggle('command')
  })

  setupPopupIPC(controller)
}

function setupPopupIPC(controller: PopupNavigationController): void {
  listen('history:itemSelected', ({ text }) => controller.selectHistoryItem(text))
  listen('history:popupDismissed', () => controller.dismiss('history'))
  listen('command:selected', ({ id, name }) => controller.selectCommand({ id, name }))
  listen('command:dismissed', () => controller.dismiss('command'))
}

function createPopupNavigationController(): PopupNavigationController {
  return new PopupNavigationController({
    windows: {
      history: {
        ...historyPicker,
        show: () => showHistoryPicker(newestTexts()),
      },
      command: {
        ...commandPicker,
        show() {
          const t = getPopupTranslator()
          const commands = getCustomInstructionService().getAll()
          showCommandPicker(
            commands.map((command) => inUserLanguage(command, t)),
            commandsInUse(),
          )
        },
      },
    },
    shortcuts: globalShortcut,
    pressEscape: () => pressEscape('shortcut'),
    insertText: insertOrOffer,
    applyCommandSelection,
    warn: (text) => log.warn(text),
  })
}

/** A dictation whose recognition failed has a record without words: nothing that could be inserted. */
function newestTexts() {
  const { entries } = getHistoryService().list({ page: 0, pageSize: HISTORY_PICKER_SEARCHED })
  return entries
    .filter(({ polishedText, originalText }) => polishedText || originalText)
    .slice(0, HISTORY_PICKER_ENTRIES)
}

/** An action such as "refine" is none of the picker's rows: its name marks none, and not "no command" either. */
function commandsInUse(): string | null {
  const action = configGet('defaultLLMAction')
  if (action === 'none') return null
  return action === 'custom' ? configGet('activeInstructionId') || null : action
}

function applyCommandSelection({ id }: CommandChoice): void {
  configSet('activeInstructionId', id)
  setAndTell('defaultLLMAction', id ? 'custom' : 'none')
  log.info(id ? `Active command set: ${id}` : 'Active command cleared (none)')
  safeSendToRenderer('app:dataChanged', { type: 'command-changed', activeId: id })
}
