import { HANGUL_ANY } from '../../hangul/jamo.ts'
import { isModifierKeyCode, VK } from '../../keys/binding.ts'
import { type HeldModifiers, isSuggestionChord } from '../key-kinds.ts'
import { extractTerminalActiveContext, type TerminalScreenContext, type VimMode } from './active-line.ts'
import { composeHangul2Set, koreanKeyOf, latinTypedAsHangul, splitFinishedSyllables } from './hangul-composition.ts'
import { VIM_SHELL_LAUNCH_PATTERN, VIM_WINDOW_TITLE_PATTERN } from './screen-lines.ts'
import { isLetterKey, vkToPrintableChar } from './typed-characters.ts'
import { followNormalMode, isInsertLetter, isMotionOnly } from './vim-normal-mode.ts'

interface TerminalKeyInput extends HeldModifiers {
  hwnd: number | null
  windowTitle: string | null
  vk: number | null
  /** The global hook's own code. */
  rawKeycode: number
  /** Absent when the input method wasn't asked. */
  koreanIme?: boolean
  now?: number
}

/** The line that is being typed in a terminal, as far as it can be told. */
interface TerminalSnapshot {
  prefix: string
  caretReliable: boolean
  isComposing: boolean
  vimMode: VimMode | null
}

/** The global hook's code of the Korean/English key; as a virtual key, the same number is F1. */
export const HANGUL_TOGGLE_KEYCODE = 112
const HANGUL_VK = 21
const TOGGLE_SETTLE_MS = 250
const VIM_QUIT_COMMAND = /^(?:q|qa|wq|wqa|x|xa)!?$/
const EMPTY: TerminalSnapshot = { prefix: '', caretReliable: false, isComposing: false, vimMode: null }

/**
 * Rebuilds the input line of terminals from key strokes: many draw their text and tell no other program
 * of it, or leave out the blanks at its end. The line stays in memory.
 */
export class TerminalKeystrokeTracker {
  #hwnd: number | null = null
  #committed = ''
  /** Latin keys of the syllable that is still open. */
  #composingKeys = ''
  #koreanIme = false
  /** Only a window that once said "Hangul" is believed when it says "English". */
  #imeAnswersHangul = false
  #imeObserved = false
  #lastImeToggleAt = 0
  #vimSession = false
  #vimMode: VimMode | null = null
  #pendingChange = ''
  #afterEscape = false
  #lastKeyWasSpace = false
  #shellPromptScreen = false
  #previousScreen: string | null = null
  #lastScreenPrefix: string | null = null
  /** Text before this place was written by the program and isn't taken for Hangul keys. */
  #unreplacedStart = 0
  #lastXtermValue = ''

  get isComposing(): boolean {
    return this.#composingKeys !== ''
  }

  get vimMode(): VimMode | null {
    return this.#vimMode
  }

  currentPrefix(): string {
    return this.#committed + composeHangul2Set(this.#composingKeys)
  }

  hasObservedImeForHwnd(hwnd: number | null): boolean {
    return hwnd !== null && hwnd === this.#hwnd && this.#imeObserved
  }

  /** Forgets the line. */
  reset(): void {
    this.#committed = ''
    this.#composingKeys = ''
    this.#pendingChange = ''
    this.#afterEscape = false
    this.#lastKeyWasSpace = false
    this.#lastScreenPrefix = null
    this.#unreplacedStart = 0
  }

  onPointerOrFocusChange(hwnd?: number | null): void {
    if (hwnd !== undefined && hwnd !== this.#hwnd) this.#adoptWindow(hwnd)
    else this.reset()
  }

  onKeyDown(key: TerminalKeyInput): void {
    const { vk, now = Date.now() } = key
    if (key.hwnd !== null && key.hwnd !== this.#hwnd) this.#adoptWindow(key.hwnd)
    if (!this.#shellPromptScreen && VIM_WINDOW_TITLE_PATTERN.test(key.windowTitle ?? '')) {
      this.#vimSession = true
      this.#vimMode ??= 'normal'
    }
    if (key.rawKeycode === HANGUL_TOGGLE_KEYCODE || vk === HANGUL_VK) {
      this.#toggleIme(now)
      return
    }
    if (key.koreanIme !== undefined) this.#observeIme(key.koreanIme, now)
    if (vk !== null && isModifierKeyCode(vk)) return
    if (isSuggestionChord(vk, key)) return

    const hasOnlyControl = key.ctrl && !key.alt && !key.meta
    if (vk === VK.Escape || (hasOnlyControl && (vk === VK.BracketLeft || vk === VK.A + 2))) {
      this.reset()
      this.#afterEscape = vk !== VK.A + 2
      if (this.#vimSession) this.#vimMode = 'normal'
      return
    }
    if (key.ctrl || key.alt || key.meta) {
      this.reset()
      return
    }
    this.#typeKey(vk, key.shift)
  }

  syncKoreanIme(isKorean: boolean | null): void {
    this.#imeObserved = true
    if (isKorean) {
      this.#imeAnswersHangul = true
      this.#koreanIme = true
      this.#convertTypedTail()
    } else if (isKorean === false && this.#imeAnswersHangul) {
      this.#flushComposition()
      this.#koreanIme = false
    }
  }

  /** Follows a replacement that the program made itself; `baseLength` is where the line ended when it began. */
  applyReplacement(deleteCount: number, insertText: string, baseLength = -1): void {
    const line = this.currentPrefix()
    const end = baseLength >= 0 ? Math.min(baseLength, line.length) : line.length
    const kept = Math.max(0, end - Math.max(0, deleteCount))
    this.#committed = line.slice(0, kept) + insertText + line.slice(end)
    this.#composingKeys = ''
    this.#lastKeyWasSpace = this.#committed.endsWith(' ')
    this.#lastScreenPrefix = this.#committed
    this.#unreplacedStart = kept + insertText.length
  }

  /** By the key strokes alone. */
  getSnapshot(hwnd: number | null, windowTitle: string | null): TerminalSnapshot {
    if (hwnd !== null && this.#hwnd !== null && hwnd !== this.#hwnd) return EMPTY
    if (VIM_WINDOW_TITLE_PATTERN.test(windowTitle ?? '')) this.#vimSession = true
    if (this.#vimMode === 'normal') return { ...EMPTY, vimMode: 'normal' }
    const prefix = this.currentPrefix()
    return { prefix, caretReliable: prefix !== '', isComposing: this.isComposing, vimMode: this.#vimMode }
  }

  /** The screen says what the line is; the key strokes fill in what it lacks. */
  reconcileWithScreen(screen: string | null, windowTitle: string | null): TerminalSnapshot {
    const shown = extractTerminalActiveContext(
      this.#previousScreen,
      screen,
      this.#lastScreenPrefix,
      windowTitle,
      this.#vimMode,
    )
    this.#previousScreen = screen
    this.#followVim(shown)
    if (this.#vimMode === 'normal' || shown.vimMode === 'normal') return { ...EMPTY, vimMode: 'normal' }
    if (this.#vimMode === 'command' || shown.vimMode === 'command') return this.#commandLine(shown.prefix)

    const line = this.#resolve(shown.prefix)
    if (endsInHangul(line)) {
      this.#koreanIme = true
      this.#imeObserved = true
      this.#convertTypedTail()
    } else if (/[A-Za-z]$/.test(line.trimEnd())) this.#imeObserved = true
    this.#lastScreenPrefix = line
    return {
      prefix: line,
      caretReliable: line.trim() !== '',
      isComposing: this.isComposing,
      vimMode: this.#vimMode ?? shown.vimMode,
    }
  }

  /** The hidden field of a terminal in a browser keeps old text: it only tells whether Hangul is typed. */
  reconcileWithXtermValue(value: string | null, hwnd: number | null, windowTitle: string | null): TerminalSnapshot {
    const text = value ?? ''
    if (hwnd !== null && this.#hwnd !== null && hwnd !== this.#hwnd) this.#adoptWindow(hwnd)
    else if (text !== this.#lastXtermValue) {
      const isFresh = this.#unreplacedStart === 0 && this.#lastXtermValue === '' && this.currentPrefix() === ''
      if (endsInHangul(text) && text.trimEnd() !== this.#lastXtermValue.trimEnd()) {
        this.#koreanIme = true
        this.#imeObserved = true
        if (!this.#convertTypedTail() && isFresh) this.#committed = text
      }
    }
    this.#lastXtermValue = text
    return this.getSnapshot(hwnd, windowTitle)
  }

  #adoptWindow(hwnd: number | null): void {
    this.#hwnd = hwnd
    this.#imeAnswersHangul = false
    this.#imeObserved = false
    this.#vimSession = false
    this.#vimMode = null
    this.#shellPromptScreen = false
    this.#previousScreen = null
    this.#lastXtermValue = ''
    this.reset()
  }

  #toggleIme(now: number): void {
    this.#flushComposition()
    // Keys that began to insert text in Vim were no text themselves.
    const last = this.#committed.slice(-1)
    const mayBeVim = this.#afterEscape || this.#vimSession
    if (mayBeVim && last && isInsertLetter(last) && isMotionOnly(this.#committed.slice(0, -1))) {
      this.#committed = ''
      this.#vimSession = true
      this.#vimMode = 'insert'
      this.#afterEscape = false
    }
    this.#koreanIme = !this.#koreanIme
    this.#imeObserved = true
    this.#lastImeToggleAt = now
  }

  #observeIme(isKorean: boolean, now: number): void {
    this.#imeObserved = true
    if (isKorean) this.#imeAnswersHangul = true
    if (!this.#imeAnswersHangul || now - this.#lastImeToggleAt <= TOGGLE_SETTLE_MS) return
    if (this.#koreanIme && !isKorean) this.#flushComposition()
    this.#koreanIme = isKorean
  }

  #typeKey(vk: number | null, shift: boolean): void {
    this.#lastKeyWasSpace = false
    if (vk === null) return
    if (vk === VK.Enter) this.#enter()
    else if (vk === VK.Tab || (vk >= VK.PageUp && vk <= VK.ArrowDown) || vk === VK.Delete) this.reset()
    else if (vk === VK.Backspace) this.#backspace()
    else if (vk === VK.Space) this.#space()
    else {
      const character = vkToPrintableChar(vk, shift)
      if (character === null) return
      if (this.#vimMode === 'normal') this.#normalMode(character)
      else this.#write(character, isLetterKey(vk))
    }
  }

  #enter(): void {
    const line = this.currentPrefix().trim()
    if (VIM_SHELL_LAUNCH_PATTERN.test(line)) {
      this.#vimSession = true
      this.#vimMode = 'normal'
    } else if (this.#vimMode === 'command') {
      const quits = VIM_QUIT_COMMAND.test(line.replace(/^:/, '').trim())
      this.#vimSession = !quits
      this.#vimMode = quits ? null : 'normal'
    }
    this.reset()
  }

  #backspace(): void {
    if (this.#composingKeys) {
      this.#composingKeys = this.#composingKeys.slice(0, -1)
    } else if (this.#committed) {
      this.#committed = this.#committed.replace(/.$/su, '')
      this.#unreplacedStart = Math.min(this.#unreplacedStart, this.#committed.length)
      if (this.#vimMode === 'command' && this.#committed === '') this.#vimMode = 'normal'
    }
  }

  #space(): void {
    if (this.#vimMode === 'normal') {
      this.#pendingChange = ''
      return
    }
    this.#flushComposition()
    this.#committed += ' '
    this.#lastKeyWasSpace = true
  }

  #normalMode(character: string): void {
    const { enters, pending } = followNormalMode(character, this.#pendingChange)
    this.#pendingChange = pending
    if (enters) this.#enterVim(enters)
  }

  #write(character: string, isLetter: boolean): void {
    if (character === ':' && (this.#afterEscape || this.currentPrefix() === '')) {
      this.#enterVim('command')
    } else if (isLetter && this.#beginsVimInsert(character)) {
      this.#enterVim('insert')
    } else if (isLetter && this.#koreanIme) {
      const { finished, open } = splitFinishedSyllables(this.#composingKeys + koreanKeyOf(character))
      this.#committed += finished
      this.#composingKeys = open
    } else {
      this.#flushComposition()
      this.#committed += character
    }
  }

  #beginsVimInsert(character: string): boolean {
    if (!this.#afterEscape || this.#koreanIme || !isInsertLetter(character) || !isMotionOnly(this.#committed)) {
      return false
    }
    return this.#vimSession || /[hjkl]{2}/.test(this.#committed)
  }

  #enterVim(mode: 'insert' | 'command'): void {
    this.#vimSession = true
    this.#vimMode = mode
    this.#pendingChange = ''
    this.#afterEscape = false
    this.#committed = mode === 'command' ? ':' : ''
    this.#composingKeys = ''
  }

  #followVim({ isVimScreen, vimMode, prefix }: TerminalScreenContext): void {
    if (isVimScreen) {
      this.#shellPromptScreen = false
      this.#vimSession = true
      if (vimMode === 'normal' && this.#vimMode !== 'normal') this.reset()
      this.#vimMode = vimMode ?? this.#vimMode
    } else if (prefix) {
      this.#shellPromptScreen = true
      this.#vimSession = false
      this.#vimMode = null
    }
  }

  #commandLine(shown: string): TerminalSnapshot {
    const typed = this.currentPrefix()
    // The screen lags behind the keys.
    const isBehind = typed.length > shown.length && typed.startsWith(shown)
    const prefix = (shown.startsWith(':') ? isBehind : typed.startsWith(':') || shown === '') ? typed : shown
    this.#committed = prefix
    this.#composingKeys = ''
    this.#lastScreenPrefix = prefix
    return { prefix, caretReliable: prefix.length > 1, isComposing: false, vimMode: 'command' }
  }

  #resolve(shown: string): string {
    if (shown.trim() === '') return this.currentPrefix() || shown
    return this.#lastKeyWasSpace && !shown.endsWith(' ') ? `${shown.trimEnd()} ` : shown
  }

  #flushComposition(): void {
    this.#committed = this.currentPrefix()
    this.#composingKeys = ''
  }

  /** The keys were typed in Hangul mode while this still believed in English. */
  #convertTypedTail(): boolean {
    const converted = latinTypedAsHangul(this.#committed.slice(this.#unreplacedStart))
    if (converted === null) return false
    this.#committed = this.#committed.slice(0, this.#unreplacedStart) + converted
    return true
  }
}

function endsInHangul(text: string): boolean {
  return HANGUL_ANY.test(text.trimEnd().slice(-1))
}
