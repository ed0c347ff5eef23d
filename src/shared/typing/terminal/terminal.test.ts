import { describe, expect, test } from 'vitest'
import { VK } from '../../keys/binding.ts'
import { extractTerminalActiveContext, extractTerminalPromptPrefix } from './active-line.ts'
import { HANGUL_TOGGLE_KEYCODE, TerminalKeystrokeTracker } from './keystroke-tracker.ts'

describe('the line after the prompt', () => {
  test.each([
    ['PS C:\\Users\\me> git status ', 'git status '],
    ['PS C:\\Users\\me> git status   ', 'git status'],
    ['C:\\>', ''],
    ['host:~/src$ ls -la', 'ls -la'],
    ['/srv# apt', 'apt'],
    ['[anna@host my work]$ ls', 'ls'],
    ['(venv) anna@host:~$ ls', 'ls'],
    ['% make', 'make'],
    ['100% complete', null],
    ['│ > please fix the │\n│ failing test     │\n╰──────────────────╯', 'please fix the failing test'],
    ['> first line\ncontinued here \n\n◑ working', 'first line continued here '],
    [`$ far up${'\nout put'.repeat(41)}`, null],
    ['', null],
  ])('%j', (screen, typed) => {
    expect(extractTerminalPromptPrefix(screen)).toBe(typed)
  })
})

describe('the line that is being edited', () => {
  const active = (previous: string | null, screen: string, title = '', mode: 'insert' | null = null) =>
    extractTerminalActiveContext(previous, screen, null, title, mode)

  test.each([
    [null, 'text\n:wq   0,0-1   All', { prefix: ':wq', vimMode: 'command' }],
    [null, '~\n~\nnotes', { prefix: '', vimMode: 'normal', caretReliable: false }],
    ['a\nhello wo\n-- INSERT --', 'a\nhello wor\n-- INSERT --', { prefix: 'hello wor', vimMode: 'insert' }],
    ['out\none tw', 'out\none two', { prefix: 'one two', vimMode: null, caretReliable: true }],
  ] as const)('%#', (previous, screen, expected) => {
    expect(active(previous, screen)).toMatchObject(expected)
  })

  test('a title alone makes a Vim screen only where there is no prompt', () => {
    expect(active(null, 'some text', 'notes.txt - VIM').vimMode).toBe('normal')
    expect(active(null, '$ ls', 'notes.txt - VIM')).toMatchObject({ prefix: 'ls', isVimScreen: false })
    expect(active(null, '~\n~\nlast text', '', 'insert')).toMatchObject({ prefix: 'last text', vimMode: 'insert' })
  })
})

describe('the line from the key strokes', () => {
  const keyOf = (character: string): { vk: number; shift?: boolean } => {
    if (character === ' ') return { vk: VK.Space }
    if (character === '\n') return { vk: VK.Enter }
    if (character === '\b') return { vk: VK.Backspace }
    if (character === ':') return { vk: VK.Semicolon, shift: true }
    if (character === '.') return { vk: VK.Period }
    return { vk: character.toUpperCase().charCodeAt(0), shift: character !== character.toLowerCase() }
  }
  const started = () => {
    const tracker = new TerminalKeystrokeTracker()
    const press = (vk: number | null, more = {}) =>
      tracker.onKeyDown({
        hwnd: 1,
        windowTitle: '',
        vk,
        rawKeycode: 0,
        shift: false,
        ctrl: false,
        alt: false,
        meta: false,
        ...more,
      })
    const type = (text: string) => {
      for (const character of text) {
        const { vk, ...more } = keyOf(character)
        press(vk, more)
      }
      return tracker.currentPrefix()
    }
    return { tracker, press, type, toggle: () => press(null, { rawKeycode: HANGUL_TOGGLE_KEYCODE }) }
  }

  test('Hangul is composed as it is typed, and taken back by jamo and then by syllable', () => {
    const { type, toggle } = started()
    toggle()
    expect([...'dkssud\b\b\b\b'].map(type)).toEqual([
      'ㅇ',
      '아',
      '안',
      '안ㄴ',
      '안녀',
      '안녕',
      '안녀',
      '안ㄴ',
      '안',
      '',
    ])
    expect(type('ekfrdl dlTdj')).toBe('닭이 있어')
  })

  test('keys turn out to have been Hangul, but never what the program wrote itself', () => {
    const { tracker, type } = started()
    type('gksrmf wkq')
    expect(tracker.reconcileWithScreen('$ 한글 잡', null).prefix).toBe('한글 잡')
    expect(tracker.currentPrefix()).toBe('한글 잡')

    tracker.reset()
    tracker.syncKoreanIme(null)
    const english = started()
    english.type('teh q')
    english.tracker.applyReplacement(3, 'the', 3)
    english.tracker.syncKoreanIme(true)
    expect(english.tracker.currentPrefix()).toBe('the ㅂ')
  })

  test('what an input method answers with a key counts, unless its mode was changed just before', () => {
    const { tracker, press } = started()
    press(null, { rawKeycode: HANGUL_TOGGLE_KEYCODE, now: 1000 })
    press(VK.A, { koreanIme: true, now: 1100 })
    press(VK.A, { koreanIme: false, now: 1200 })
    expect(tracker.currentPrefix()).toBe('ㅁㅁ')
    press(VK.A, { koreanIme: false, now: 1300 })
    expect(tracker.currentPrefix()).toBe('ㅁㅁa')
  })

  test('Vim’s commands are no text', () => {
    const { tracker, press, type } = started()
    type('vim notes.txt\n')
    expect(tracker.getSnapshot(1, null)).toMatchObject({ vimMode: 'normal', prefix: '', caretReliable: false })
    expect(type('jjjihello')).toBe('hello')
    press(VK.Escape)
    expect(type(':wq')).toBe(':wq')
    expect(tracker.reconcileWithScreen('~\n~\n:w', null)).toMatchObject({ prefix: ':wq', vimMode: 'command' })
    type('\n')
    expect(tracker.vimMode).toBeNull()
  })

  test('the chords of suggestions leave the line alone, others end it', () => {
    const { tracker, press, type } = started()
    type('ls')
    press(VK.Enter, { ctrl: true, alt: true })
    expect(tracker.reconcileWithScreen('$ ', null).prefix).toBe('ls')
    type(' ')
    expect(tracker.reconcileWithScreen('$ ls', null).prefix).toBe('ls ')
    press(VK.A, { ctrl: true, shift: true })
    expect(tracker.currentPrefix()).toBe('')
    expect(tracker.getSnapshot(2, null).prefix).toBe('')
  })

  test('the old text of a browser terminal isn’t typed text', () => {
    const { tracker, type } = started()
    type('ls')
    expect(tracker.reconcileWithXtermValue('옛날 명령', 2, null).prefix).toBe('')
    expect(tracker.reconcileWithXtermValue('옛날 명령 새', 2, null).prefix).toBe('')
  })
})
