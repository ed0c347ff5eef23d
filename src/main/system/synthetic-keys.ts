import { createRequire } from 'node:module'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { isAppExcluded, WINDOWS_PROGRAMS_WITHOUT_PASTE } from '../../shared/typing/applications.ts'
import { getForegroundWindowInfo } from './foreground-window.ts'
import { isAnyModifierPhysicallyDown } from './key-state.ts'
import { getLogger } from './logger.ts'
import {
  isWin32SendInputAvailable,
  sendWin32Backspaces,
  sendWin32PasteChord,
  sendWin32SpaceKey,
  sendWin32UnicodeReplacement,
} from './win32/send-input.ts'
import { typeOnWindows } from './win32/typing.ts'
import { isX11TerminalFocused } from './x11/focus.ts'
import {
  closeSyllableOnX11,
  handPasteOnX11,
  isModifierDownOnX11,
  keepUserWaitingOnX11,
  letUserTypeOnX11,
  type PressOptions,
  pressOnX11,
  UserIsTyping,
} from './x11/keys.ts'
import { typeOnX11 } from './x11/typing.ts'

/** Which clipboard the focused application pastes from. */
export type PasteSource = 'clipboard' | 'selection'

/** Synthetic keys for whatever application has the focus. Only an X display can tell whether the user is typing. */
export interface KeyboardPort {
  /**
   * Deletes so many characters before the caret first, if possible in the same batch. What the user types then waits,
   * until `letUserType` or for a second. Throws `UserIsTyping` while a modifier is held.
   */
  paste(source?: PasteSource, deleteCount?: number, options?: PressOptions): Promise<void>
  /** Has the user's keys wait as a paste does; false where they can't be kept back. */
  keepUserWaiting?(options?: PressOptions): boolean
  letUserType?(): void
  /** Ends an open syllable past the keys that wait. */
  closeSyllable?(): void
  /** Gives the focused program its Ctrl+V past the keys that wait. */
  handOverPaste?(): void
  /** `deletesAhead` takes away what a spreadsheet adds to a text from the cells above. */
  type(text: string, options?: { deletesAhead?: boolean }): Promise<void>
  backspace(count: number, options?: PressOptions): Promise<void>
  /** Ends an open input-method composition by typing one Space. */
  commitComposition(options?: PressOptions): Promise<void>
  /** All or nothing in one batch; false when nothing was sent. */
  replaceBeforeCaret?(deleteCount: number, text: string, options?: { commitComposition?: boolean }): Promise<boolean>
  warmUp?(): Promise<void>
  /** Null where the focused application can only be typed into. */
  pasteSource?(): PasteSource | null
}

type Library = typeof import('@nut-tree-fork/nut-js')
interface Automation {
  keyboard: ReturnType<Library['providerRegistry']['getKeyboard']>
  Key: Library['Key']
}

const log = getLogger('NutKeyboardPort')

/** `SendInput` on Windows; elsewhere, and when that sent nothing, the keyboard automation library. */
export class NutKeyboardPort implements KeyboardPort {
  readonly #platform: NodeJS.Platform
  readonly #load: () => Library
  #automation: Promise<Automation> | undefined

  constructor(platform: NodeJS.Platform = process.platform, load: () => Library = loadLibrary) {
    this.#platform = platform
    this.#load = load
  }

  async paste(source: PasteSource = 'clipboard', deleteCount = 0, options?: PressOptions): Promise<void> {
    const shortcut = source === 'selection' ? (['Shift', 'Insert'] as const) : (['Control', 'v'] as const)
    const shortcuts = [...backspaces(deleteCount), shortcut]
    if (this.#platform === 'linux' && pressOnX11(shortcuts, { ...options, keepsUserWaiting: true })) return
    if (isAnyModifierPhysicallyDown()) throw new UserIsTyping()
    if (this.#platform === 'win32' && sendWin32PasteChord(deleteCount)) return
    await this.backspace(deleteCount, options)
    const { keyboard, Key } = await this.#library()
    if (source === 'selection') await keyboard.click(Key.LeftShift, Key.Insert)
    else await keyboard.click(this.#platform === 'darwin' ? Key.LeftSuper : Key.LeftControl, Key.V)
  }

  keepUserWaiting(options?: PressOptions): boolean {
    return this.#platform === 'linux' && keepUserWaitingOnX11(options)
  }

  handOverPaste(): void {
    if (this.#platform === 'linux') handPasteOnX11()
  }

  closeSyllable(): void {
    if (this.#platform === 'linux') closeSyllableOnX11()
  }

  letUserType(): void {
    if (this.#platform === 'linux') letUserTypeOnX11()
  }

  async type(text: string, options?: { deletesAhead?: boolean }): Promise<void> {
    if (text === '' || (this.#platform === 'win32' && (await typeOnWindows(text)))) return
    // There the library types only what stands on a US keyboard, and that without Shift.
    if (this.#platform === 'linux') return typeOnX11(text, options)
    // On Windows it writes anything else as other characters.
    if (this.#platform === 'win32' && !/^[\x20-\x7e\n]*$/.test(text)) {
      throw new VyraError(ErrorCode.TextInsertKeySimulationFailed, 'Windows takes no characters from this program')
    }
    const { keyboard } = await this.#library()
    await keyboard.type(text)
  }

  async commitComposition(options?: PressOptions): Promise<void> {
    if (this.#platform === 'win32' && sendWin32SpaceKey()) return
    if (this.#platform === 'linux' && pressOnX11([['space']], options)) return
    const { keyboard, Key } = await this.#library()
    await keyboard.click(Key.Space)
  }

  async replaceBeforeCaret(
    deleteCount: number,
    text: string,
    options?: { commitComposition?: boolean },
  ): Promise<boolean> {
    return this.#platform === 'win32' && sendWin32UnicodeReplacement(deleteCount, text, options)
  }

  async backspace(count: number, options?: PressOptions): Promise<void> {
    if (count <= 0 || (this.#platform === 'win32' && sendWin32Backspaces(count))) return
    if (this.#platform === 'linux' && pressOnX11(backspaces(count), options)) return
    const { keyboard, Key } = await this.#library()
    for (let index = 0; index < Math.trunc(count); index += 1) await keyboard.click(Key.Backspace)
  }

  async warmUp(): Promise<void> {
    if (this.#platform === 'win32' && isWin32SendInputAvailable()) return
    // To load the library holds up everything for a quarter of a second.
    if (this.#platform === 'linux' && isModifierDownOnX11() !== null) return
    await this.#library().catch(() => {})
  }

  /**
   * Terminals on an X display don't paste at Ctrl+V; all of them paste the selection at Shift+Insert.
   * That also stands in for typing there, since they don't say when they have read their keys.
   */
  pasteSource(): PasteSource | null {
    if (this.#platform === 'linux') return isX11TerminalFocused() ? 'selection' : 'clipboard'
    if (this.#platform !== 'win32') return 'clipboard'
    const { appName = null } = getForegroundWindowInfo() ?? {}
    return isAppExcluded(appName, WINDOWS_PROGRAMS_WITHOUT_PASTE) ? null : 'clipboard'
  }

  #library(): Promise<Automation> {
    this.#automation ??= this.#prepare()
    return this.#automation
  }

  async #prepare(): Promise<Automation> {
    try {
      return prepareAutomation(this.#load())
    } catch (thrown) {
      log.error(`키보드 자동화 라이브러리 로드 실패: ${causeOf(thrown)}`)
      throw errorFrom(
        thrown,
        ErrorCode.TextInsertKeySimulationFailed,
        '키보드 자동화 라이브러리를 불러오지 못해 키 입력을 보낼 수 없습니다',
      )
    }
  }
}

function backspaces(count: number): ['BackSpace'][] {
  return Array.from({ length: Math.trunc(count) }, () => ['BackSpace'])
}

export function loadLibrary(): Library {
  return createRequire(import.meta.url)('@nut-tree-fork/nut-js') as Library
}

/** The native keyboard, without the waits that the library and its native part put after each key. */
export function prepareAutomation(library: Library): Automation {
  if (!library.providerRegistry.hasKeyboard()) throw new Error('no native keyboard provider registered')
  const keyboard = library.providerRegistry.getKeyboard()
  library.keyboard.config.autoDelayMs = 0
  keyboard.setKeyboardDelay(0)
  log.info('Keyboard automation library loaded')
  return { keyboard, Key: library.Key }
}
