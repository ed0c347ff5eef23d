import { NON_PROSE_GLYPH_PATTERN } from '../text/learnable-text.ts'

/** A prompt as the common shells draw it, with the Python environment in front, and what was typed after it. */
const TERMINAL_PROMPT_PATTERN =
  /^(?:\([^\s()]{1,60}\) )?(?:PS [^>\n]{1,260}>|[A-Za-z]:\\[^>\n]{0,260}>|(?:[^\s@:~/\\]*[@:~/\\]\S*|\[[^\s@]{1,60}@[^\]\n]{1,260}\])?[$#%]|[>›❯»])[ \u00a0]?(.*)$/s
const TERMINAL_BORDER_PATTERN = /^[\s─━═┄┈╌╍╭╮╰╯┌┐└┘├┤┬┴┼│┃║▔▁▏▕-]*$/
const EDGE = /[\s│┃║]/

const VIM_POSITION = '(?:\\d+,\\d+|\\d+%|Top|Bot|All)'
export const VIM_INSERT_LINE_PATTERN = new RegExp(
  `--\\s*(?:INSERT|REPLACE|끼워넣기|바꾸기|\\(insert\\))\\s*--|\\b(?:INSERT|REPLACE)\\b.{0,300}${VIM_POSITION}`,
  'i',
)
export const VIM_NORMAL_LINE_PATTERN = new RegExp(
  `--\\s*(?:NORMAL|VISUAL|SELECT|비주얼|선택)(?:\\s+LINE|\\s+BLOCK)?\\s*--|\\b(?:NORMAL|VISUAL)\\b.{0,300}${VIM_POSITION}`,
  'i',
)
export const VIM_RULER_LINE_PATTERN = /\s{2}\d+,\d+(?:-\d+)?\s+(?:All|Top|Bot|\d+%)\s*$/
export const VIM_TILDE_LINE_PATTERN = /^\s*~\s*$/
export const VIM_COMMAND_LINE_PATTERN = /^:[ㄱ-ㅎㅏ-ㅣ가-힣A-Za-z0-9!%\s_.-]{1,60}$/
export const VIM_SHELL_LAUNCH_PATTERN = /^(?:sudo\s+)?(?:vim|nvim|vi|vimdiff|view|gvim|neovide)(?:\s|$)/
export const VIM_WINDOW_TITLE_PATTERN = /(?:^|[\s\-—–\\/])(?:vim|nvim|vi|gvim|neovide)(?:$|[\s\-—–.])/i

/** Without blanks and the sides of a drawn frame at both ends. */
export function trimEdges(line: string): string {
  let start = 0
  let end = line.length
  while (start < end && EDGE.test(line.charAt(start))) start += 1
  while (end > start && EDGE.test(line.charAt(end - 1))) end -= 1
  return line.slice(start, end)
}

/** What was typed after the prompt; null for a line without one. Expects trimmed edges. */
export function typedAfterPrompt(line: string): string | null {
  return TERMINAL_PROMPT_PATTERN.exec(line)?.[1]?.trimEnd() ?? null
}

/** One blank at the end was typed; more are the fill up to the terminal's width. */
export function endsWithTypedSpace(line: string): boolean {
  return /[^\s│┃║] $/.test(line.slice(-2))
}

export function isBorderLine(line: string): boolean {
  return TERMINAL_BORDER_PATTERN.test(line)
}

/** Whether the line holds nothing that could have been typed. */
export function isTerminalStatusOrNoiseLine(line: string): boolean {
  const text = trimEdges(line)
  return (
    text === '' ||
    isBorderLine(line) ||
    NON_PROSE_GLYPH_PATTERN.test(text) ||
    [VIM_TILDE_LINE_PATTERN, VIM_INSERT_LINE_PATTERN, VIM_NORMAL_LINE_PATTERN, VIM_RULER_LINE_PATTERN].some((mark) =>
      mark.test(text),
    )
  )
}

/** The line without its frame and without a prompt or a line number. */
export function stripPromptFromLine(line: string): string {
  const text = trimEdges(line)
  const typed = typedAfterPrompt(text) ?? /^\d+\s+(\S.*)$/s.exec(text)?.[1]?.trimEnd() ?? text
  return typed && endsWithTypedSpace(line) ? `${typed} ` : typed
}

export function trimGridPadding(line: string): string {
  const text = line.trimEnd()
  return endsWithTypedSpace(line) ? `${text} ` : text
}
