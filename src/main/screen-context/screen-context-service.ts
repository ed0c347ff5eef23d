import { setTimeout as pause } from 'node:timers/promises'
import type { ScreenContextCapture } from '../../shared/dictation/screen-context.ts'
import type { ScreenContext } from '../../shared/dictation/session.ts'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { textLanguageOf } from '../../shared/language/text-language.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { isTerminalHost, isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import { hidePrivateNumbers } from '../../shared/typing/text/private-numbers.ts'
import { BEFORE_PASTE_MS } from '../insertion/clipboard-paste.ts'
import {
  applyClipboardRestore,
  type ClipboardPort,
  type ClipboardRestorePlan,
  captureClipboard,
  planClipboardRestore,
  shellClipboardPort,
} from '../insertion/clipboard-snapshot.ts'
import { getFieldEditor } from '../insertion/field-editor.ts'
import { focusedPlace } from '../insertion/focused-place.ts'
import { getTextInsertService } from '../insertion/text-insert-service.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { focusedWindowCaughtUp, getFocusedWindow } from '../system/focused-window.ts'
import { createDefaultForegroundWindowPort, type ForegroundWindowPort } from '../system/foreground-application.ts'
import { getForegroundWindowInfo } from '../system/foreground-window.ts'
import { PASTE_RELEASE_WAIT_MS, waitForModifiersReleased } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { loadLibrary, prepareAutomation } from '../system/synthetic-keys.ts'
import { sendWin32CopyChord } from '../system/win32/send-input.ts'
import { isX11TerminalFocused } from '../system/x11/focus.ts'
import { pressOnX11 } from '../system/x11/keys.ts'

const log = getLogger('ScreenContextService')

/** A modifier still held would make another chord of the copy. */
const MODIFIER_RELEASE_TIMEOUT_MS = 800
const COPY_TIME_MS = 150
/** For a page or an input method that is busy while its window answers. */
const LATE_COPY_MS = 3000

interface ScreenContextPorts {
  foreground: ForegroundWindowPort
  /** Sends the copy chord to the focused application. */
  copy(): Promise<void>
}

interface SelectionOptions {
  /** Fail rather than answer null where something is selected, and can't be read. */
  mustKnow?: boolean
  /** What the field itself says; null when it can't tell. */
  isSelected?: boolean | null
}

/** What code editors copy when nothing is selected. */
const WHOLE_LINE = /^[^\n]*\n$/
const OUTER_GAPS = /^(\r?\n)\r?\n|(\r?\n)\r?\n$/g

/** Where the user is while dictating: the application, its window and the text selected there. */
export class ScreenContextService {
  readonly #ports: ScreenContextPorts

  constructor(ports: Partial<ScreenContextPorts> = {}) {
    this.#ports = { foreground: createDefaultForegroundWindowPort(), copy: sendCopyChord, ...ports }
  }

  isEnabled(): boolean {
    return configGet('screenContextEnabled')
  }

  setEnabled(enabled: boolean): void {
    configSet('screenContextEnabled', enabled)
    log.info(`Screen context ${enabled ? 'enabled' : 'disabled'}`)
  }

  /** Never fails: what can't be read is null. */
  async captureContext(captureSelectedText = true): Promise<ScreenContextCapture> {
    const capturedAt = Date.now()
    const { appName, windowTitle } = await this.#application()
    const selectedText = captureSelectedText
      ? await this.#copySelection(appName).catch((thrown) => {
          log.warn(`Failed to capture selected text: ${causeOf(thrown)}`)
          return null
        })
      : null
    const lengthOf = (text: string | null, otherwise: string) => (text === null ? otherwise : `${text.length} chars`)
    log.info(
      `Context captured: app=${appName ?? 'unknown'}, title=${lengthOf(windowTitle, 'unknown')}, selectedText=${lengthOf(selectedText, 'none')}`,
    )
    return { context: { appName, windowTitle, selectedText, capturedAt }, selectedTextAttempted: captureSelectedText }
  }

  /** Null where nothing is selected, or it can't be read; the latter fails for someone who must know. */
  async captureSelectedText(options: SelectionOptions = {}): Promise<string | null> {
    if (options.isSelected === false) return null
    return this.#copySelection((await this.#application()).appName, options)
  }

  /** The block that stands before the text, in its language; empty when nothing is known. */
  buildContextPrompt({ appName, windowTitle, selectedText }: ScreenContext, text = ''): string {
    const [heading, application, window, selection] =
      text && textLanguageOf(text) !== 'ko'
        ? ['Context', 'Application', 'Window', 'Selected text']
        : ['컨텍스트', '활성 앱', '윈도우', '선택된 텍스트']
    const lines = [
      appName && `${application}: ${appName}`,
      windowTitle && `${window}: ${windowTitle}`,
      selectedText && `${selection}:\n${selectedText}`,
    ].filter(Boolean)
    return lines.length === 0 ? '' : hidePrivateNumbers(`${[`[${heading}]`, ...lines].join('\n')}\n`)
  }

  dispose(): void {
    automation = undefined
    log.info('ScreenContextService disposed')
  }

  async #application() {
    try {
      return await this.#ports.foreground.current()
    } catch (thrown) {
      log.warn(`Failed to get active window info: ${causeOf(thrown)}`)
      return { appName: null, windowTitle: null }
    }
  }

  async #copySelection(
    appName: string | null,
    { mustKnow = false, isSelected = null }: SelectionOptions = {},
  ): Promise<string | null> {
    const target = getFocusedWindow()
    const giveUp = (reason: string, key?: TextKey) => {
      log.info(`Selected text capture skipped: ${reason}`)
      if (!mustKnow) return null
      const error = new VyraError(ErrorCode.ContextSelectedTextFailed, `선택 텍스트 캡처 실패: ${reason}`)
      throw key ? error.because(key) : error
    }
    if (!(await waitForModifiersReleased(mustKnow ? PASTE_RELEASE_WAIT_MS : MODIFIER_RELEASE_TIMEOUT_MS)))
      return giveUp('modifier keys still held')
    // There, Ctrl+C without a selection interrupts what is running.
    if (isTerminalHost(appName) || isX11TerminalFocused() || (await focusedPlace()) === 'terminal') {
      log.info(`Selected text capture skipped: terminal host (${appName ?? 'unknown'})`)
      return null
    }
    // An insertion at the same time would put our text where the selection is expected.
    return getTextInsertService().runExclusive(async () => {
      if (getFocusedWindow() !== target) return giveUp('another window has taken the focus')
      const clipboard = shellClipboardPort()
      const plan = planClipboardRestore(await captureClipboard(clipboard))
      // Who must know inserts a text in any case, which costs the clipboard the same.
      const isCostly = plan.kind === 'write' && plan.custom.length > 0 && !mustKnow
      if (plan.kind === 'unrestorable' || isCostly) {
        return giveUp('클립보드를 온전히 되돌릴 수 없다', 'error.selectionClipboard')
      }
      const selection = await this.#copyThroughClipboard(clipboard, plan, isSelected === true)
      if (selection === '' && isSelected) return giveUp('the application did not copy it')
      if (selection.trim() === '') return null
      const isCaretLine = !isSelected && WHOLE_LINE.test(selection) && isCodeEditor(appName)
      return isCaretLine ? null : selection
    })
  }

  async #copyThroughClipboard(
    clipboard: ClipboardPort,
    plan: ClipboardRestorePlan,
    isSelected: boolean,
  ): Promise<string> {
    let selection: string
    const editor = getFieldEditor()
    const isNoted = await editor?.noteSelection()
    try {
      await clipboard.clear()
      // LibreOffice is still clearing up its own copy, and would throw the new one away with it.
      await pause(BEFORE_PASTE_MS)
      await this.#ports.copy()
      // A busy application would copy after the restore, and the user's clipboard would be gone.
      await focusedWindowCaughtUp()
      await pause(COPY_TIME_MS)
      selection = await clipboard.readText()
      const deadline = steadyNow() + LATE_COPY_MS
      while (isSelected && selection === '' && steadyNow() < deadline) {
        await pause(COPY_TIME_MS)
        selection = await clipboard.readText()
      }
      const withoutGaps = selection.replace(OUTER_GAPS, '$1$2')
      // Web pages copy the end of a paragraph as two line breaks, but paste those as two ends.
      if (isSelected && withoutGaps !== selection && (await clipboard.read()).has('text/html')) selection = withoutGaps
      await applyClipboardRestore(clipboard, plan)
      if (isNoted) {
        await pause(BEFORE_PASTE_MS)
        await focusedWindowCaughtUp()
        await editor?.restoreSelection()
      }
    } catch (thrown) {
      await applyClipboardRestore(clipboard, plan).catch((failure) =>
        log.warn(`Failed to restore clipboard after selected text capture error: ${causeOf(failure)}`),
      )
      throw errorFrom(thrown, ErrorCode.ContextSelectedTextFailed, '선택 텍스트 캡처 실패')
    }
    return selection
  }
}

/** Where only the window tells the application, `appName` is null. */
function isCodeEditor(appName: string | null): boolean {
  return isTerminalOrDeveloperSurface(appName ?? getForegroundWindowInfo()?.appName ?? null)
}

let automation: ReturnType<typeof prepareAutomation> | undefined

async function sendCopyChord(): Promise<void> {
  if (process.platform === 'win32' && sendWin32CopyChord()) return
  // The library takes the key of the first layout, which in the one in use may be another shortcut.
  if (process.platform === 'linux' && pressOnX11([['Control', 'c']])) return
  const { keyboard, Key } = loadAutomation()
  const chord = [process.platform === 'darwin' ? Key.LeftSuper : Key.LeftControl, Key.C]
  await keyboard.pressKey(...chord)
  await keyboard.releaseKey(...chord)
}

function loadAutomation() {
  try {
    automation ??= prepareAutomation(loadLibrary())
    return automation
  } catch (thrown) {
    throw errorFrom(
      thrown,
      ErrorCode.ContextCaptureFailed,
      '키보드 자동화 라이브러리를 불러오지 못해 화면 컨텍스트를 사용할 수 없습니다',
    )
  }
}

let service: ScreenContextService | undefined

export function getScreenContextService(): ScreenContextService {
  service ??= new ScreenContextService()
  return service
}
