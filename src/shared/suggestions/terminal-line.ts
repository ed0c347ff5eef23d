import { extractTerminalPromptPrefix } from '../typing/terminal/active-line.ts'
import { collapseBlanks } from '../typing/text/characters.ts'
import { commonPrefixLength } from '../typing/text/typed-delta.ts'
import type { TypedContext } from '../typing/typed-context.ts'

/** The command line seen last, and whether the user typed it at its end. */
export interface TerminalPromptState {
  lastPrompt: string | null
  promptTyped: boolean
}

/** A line that is there at once and is longer was pasted, or is a proposal of the shell. */
const LONGEST_FIRST_LINE = 8
const CHANGED_AT_END = 2
const ECHO_COMPARED = 20

/** Of a terminal's whole screen only the line being typed can be continued. */
export function resolveTerminalTypingContext(
  context: TypedContext,
  state: TerminalPromptState,
): { context: TypedContext; nextState: TerminalPromptState } {
  const { documentBefore: _, ...line } = context
  if (context.vimMode === 'normal' || context.vimMode === 'command') {
    return { context: { ...line, prefix: '', caretReliable: false }, nextState: { lastPrompt: '', promptTyped: false } }
  }
  const onScreen = isScreenReadable(context) ? extractTerminalPromptPrefix(context.fullText || context.prefix) : null
  const prompt = onScreen ?? (context.terminalMode && isEchoed(context) ? context.prefix : null)
  const promptTyped = isTyped(prompt, state)
  const isReliable = promptTyped && (onScreen !== null || context.caretReliable !== false)
  return {
    context: { ...line, prefix: prompt ?? '', caretReliable: isReliable },
    nextState: { lastPrompt: prompt, promptTyped },
  }
}

/** Without a screen the line is known from the key strokes alone, and says the same as the whole text. */
function isScreenReadable({ terminalMode, fullText, prefix }: TypedContext): boolean {
  return !terminalMode || fullText !== prefix
}

/** What a terminal doesn't show may be a password. */
export function isEchoed(context: TypedContext): boolean {
  const end = collapseBlanks(context.prefix).slice(-ECHO_COMPARED)
  return isScreenReadable(context) && context.fullText.split('\n').some((line) => collapseBlanks(line).endsWith(end))
}

function isTyped(prompt: string | null, { lastPrompt, promptTyped }: TerminalPromptState): boolean {
  if (prompt === null) return false
  if (prompt === '') return true
  if (lastPrompt === null) return prompt.length <= LONGEST_FIRST_LINE
  if (prompt === lastPrompt) return promptTyped
  if (lastPrompt === '' && prompt.length > LONGEST_FIRST_LINE) return false
  return commonPrefixLength(lastPrompt, prompt) >= Math.min(lastPrompt.length, prompt.length) - CHANGED_AT_END
}
