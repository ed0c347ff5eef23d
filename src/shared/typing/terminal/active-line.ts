import { collapseBlanks } from '../text/characters.ts'
import { NON_PROSE_GLYPH_PATTERN } from '../text/learnable-text.ts'
import { commonSuffixLength } from '../text/typed-delta.ts'
import {
  endsWithTypedSpace,
  isBorderLine,
  isTerminalStatusOrNoiseLine,
  stripPromptFromLine,
  trimEdges,
  trimGridPadding,
  typedAfterPrompt,
  VIM_COMMAND_LINE_PATTERN,
  VIM_INSERT_LINE_PATTERN,
  VIM_NORMAL_LINE_PATTERN,
  VIM_RULER_LINE_PATTERN,
  VIM_TILDE_LINE_PATTERN,
  VIM_WINDOW_TITLE_PATTERN,
} from './screen-lines.ts'

export type VimMode = 'insert' | 'normal' | 'command'

/** What is being typed on a terminal's screen. */
export interface TerminalScreenContext {
  prefix: string
  /** Whether the prefix ends where the caret is. */
  caretReliable: boolean
  vimMode: VimMode | null
  isVimScreen: boolean
}

/** Lines from the bottom in which typing is looked for. */
const TERMINAL_SCAN_LINES = 40
const INDICATOR_LINES = 5
const NOTHING: TerminalScreenContext = { prefix: '', caretReliable: false, vimMode: null, isVimScreen: false }

/** What was typed after the lowest prompt, wrapped lines included; null when the screen shows none. */
export function extractTerminalPromptPrefix(screen: string | null): string | null {
  const lines = linesOf(screen)
  for (const index of fromBottom(lines)) {
    const typed = typedAfterPrompt(trimEdges(lines[index] ?? ''))
    if (typed === null) continue
    const after = lines.slice(index + 1)
    const end = after.findIndex((line) => isBorderLine(line) || NON_PROSE_GLYPH_PATTERN.test(trimEdges(line)))
    const continuation = end < 0 ? after : after.slice(0, end)
    const text = collapseBlanks([typed, ...continuation.map(trimEdges)].join(' '))
    return text && endsWithTypedSpace(lines[index + continuation.length] ?? '') ? `${text} ` : text
  }
  return null
}

/** Finds the line that is being edited, by Vim's marks, by a prompt, or by what changed since the last screen. */
export function extractTerminalActiveContext(
  previousScreen: string | null,
  screen: string | null,
  lastPrefix: string | null,
  windowTitle: string | null,
  trackedMode: VimMode | null,
): TerminalScreenContext {
  const lines = linesOf(screen)
  if (!screen || lines.length === 0) return NOTHING

  const bottom = bottomLines(lines)
  const command = commandLine(bottom)
  if (command) return { prefix: command, caretReliable: true, vimMode: 'command', isVimScreen: true }

  const shows = (mark: RegExp) => bottom.some((line) => mark.test(line))
  const isInserting = shows(VIM_INSERT_LINE_PATTERN)
  const isNormal = shows(VIM_NORMAL_LINE_PATTERN)
  const hasTildes = lines.filter((line) => VIM_TILDE_LINE_PATTERN.test(line)).length >= 2
  const hasMarks = isInserting || isNormal || hasTildes || shows(VIM_RULER_LINE_PATTERN)
  const prompted = extractTerminalPromptPrefix(screen)
  if (!hasMarks && prompted !== null) return { ...NOTHING, prefix: prompted, caretReliable: true }

  const isVimScreen = hasMarks || VIM_WINDOW_TITLE_PATTERN.test(windowTitle ?? '')
  const isInsertMode = isInserting || (!isNormal && trackedMode === 'insert')
  const vimMode = isVimScreen ? (isInsertMode ? 'insert' : 'normal') : null
  if (vimMode === 'normal') return { ...NOTHING, vimMode, isVimScreen }

  const prefix =
    changedLine(linesOf(previousScreen), lines) ??
    stillShown(lastPrefix ?? '', screen) ??
    prompted ??
    (vimMode === 'insert' ? lowestText(lines) : null)
  return { prefix: prefix ?? '', caretReliable: prefix !== null, vimMode, isVimScreen }
}

function linesOf(screen: string | null): string[] {
  return screen ? screen.replaceAll('\r', '').split('\n') : []
}

function* fromBottom(lines: readonly string[], count = TERMINAL_SCAN_LINES): Generator<number> {
  for (let index = lines.length - 1; index >= Math.max(0, lines.length - count); index -= 1) yield index
}

/** The lowest lines with something on them, lowest first. */
function bottomLines(lines: readonly string[]): string[] {
  const found: string[] = []
  for (const index of fromBottom(lines, lines.length)) {
    const text = trimEdges(lines[index] ?? '')
    if (text) found.push(text)
    if (found.length === INDICATOR_LINES) break
  }
  return found
}

function commandLine(bottom: readonly string[]): string | undefined {
  return bottom
    .slice(0, 2)
    .map((line) => line.replace(/\s+\d+,\d+.*$/s, '').trimEnd())
    .find((line) => VIM_COMMAND_LINE_PATTERN.test(line))
}

function changedLine(previous: readonly string[], lines: readonly string[]): string | null {
  if (previous.length === 0) return null
  for (const index of fromBottom(lines)) {
    const line = lines[index] ?? ''
    if (isTerminalStatusOrNoiseLine(line)) continue
    const text = trimGridPadding(line)
    const before = trimGridPadding(previous[index] ?? '')
    if (text === before) continue
    const end = text.length - commonSuffixLength(text, before)
    const typed = stripPromptFromLine(end === 0 ? text : text.slice(0, end))
    if (typed.trim()) return typed
  }
  return null
}

function stillShown(prefix: string, screen: string): string | null {
  const text = prefix.trimEnd()
  if (!text.trim() || !screen.includes(text)) return null
  return !prefix.endsWith(' ') && screen.includes(`${text} `) ? `${text} ` : prefix
}

function lowestText(lines: readonly string[]): string | null {
  for (const index of fromBottom(lines, lines.length)) {
    const line = lines[index] ?? ''
    const text = isTerminalStatusOrNoiseLine(line) ? '' : stripPromptFromLine(trimGridPadding(line))
    if (text.trim()) return text
  }
  return null
}
