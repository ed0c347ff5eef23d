import {
  ZARED_ACTIONS,
  type ZaredActionName,
  type ZaredActionPlan,
  type ZaredActionPreset,
} from '../../shared/actions/voice-actions.ts'

const preset = (
  keywords: string[],
  action: ZaredActionName,
  target: string,
  description: string,
): ZaredActionPreset => ({ keywords, action: { action, target, description, safe: true } })

/** Commands that need no model. */
export const PRESETS: readonly ZaredActionPreset[] = [
  preset(['크롬 열어', 'open chrome'], 'open_app', 'chrome', 'Open Chrome browser'),
  preset(['메모장 열어', 'open notepad'], 'open_app', 'notepad', 'Open Notepad'),
  preset(['탐색기 열어', 'open explorer'], 'open_app', 'explorer', 'Open File Explorer'),
  preset(['볼륨 올려', '소리 올려', 'volume up'], 'keyboard_shortcut', 'volumeup', 'Volume up'),
  preset(['볼륨 내려', '소리 내려', 'volume down'], 'keyboard_shortcut', 'volumedown', 'Volume down'),
  preset(['음소거', 'mute sound', 'toggle mute'], 'keyboard_shortcut', 'volumemute', 'Toggle mute'),
]

export const ACTION_SYSTEM_PROMPT = `You are an OS automation assistant. Parse the user's voice command and output a JSON action plan.

Output exactly one JSON object, with no markdown and no explanation:
{"action": "open_app" | "open_url" | "open_file" | "keyboard_shortcut" | "type_text" | "system_command", "target": "the target value", "description": "a brief description of what the action does", "safe": true | false}

Rules for "target":
- open_app: an application name (e.g. "notepad", "chrome", "code")
- open_url: a full URL (e.g. "https://www.example.com")
- open_file: a file path
- keyboard_shortcut: a key combination (e.g. "ctrl+c", "alt+tab")
- type_text: the text to type
- system_command: a shell command

Set "safe" to false for destructive operations (delete, format, shutdown and the like).
If the command is unclear, output {"action": "type_text", "target": "", "description": "Could not parse command", "safe": true}`

const words = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

/** A keyword counts only as whole words: "mute" does not match inside "commute". */
export function matchZaredActionPreset(
  text: string,
  presets: readonly ZaredActionPreset[],
): ZaredActionPreset | undefined {
  const spoken = ` ${words(text)} `
  return presets.find(({ keywords }) =>
    keywords.some((keyword) => words(keyword) !== '' && spoken.includes(` ${words(keyword)} `)),
  )
}

/** The one JSON object in a model's answer, whatever stands around it. */
export function parsePlan(answer: string): ZaredActionPlan | null {
  const json = answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)
  try {
    const { action, target, description, safe } = JSON.parse(json) as Record<string, unknown>
    if (!target || !ZARED_ACTIONS.includes(action as ZaredActionName)) return null
    return {
      action: action as ZaredActionName,
      target: String(target),
      description: description ? String(description) : '',
      safe: safe === true,
    }
  } catch {
    return null
  }
}

const BLOCKED_COMMANDS = [
  'rm ',
  'del ',
  'format ',
  'rmdir',
  'rd ',
  'shutdown',
  'restart',
  'taskkill',
  'reg delete',
  'reg add',
  'net user',
  'net localgroup',
]

export function isBlockedCommand(command: string): boolean {
  const text = command.toLowerCase()
  return BLOCKED_COMMANDS.some((fragment) => text.includes(fragment))
}

/** The name ends up on a command line, so it may hold nothing that means something there. */
export function isSafeAppName(name: string): boolean {
  return /^[\p{L}\p{N} ._-]{1,64}$/u.test(name) && name.trim() !== ''
}

/** Types that only show or play something. Whatever can hold a program or a macro isn't among them. */
const DOCUMENT =
  /\.(txt|md|log|csv|pdf|rtf|docx|xlsx|pptx|odt|ods|odp|png|jpe?g|gif|bmp|webp|heic|tiff?|mp3|m4a|wav|flac|ogg|mp4|mov|mkv|webm|avi)$/i
/**
 * A colon names a protocol or a hidden part of another file, two slashes another machine, and a control
 * character can end the name early for the system.
 */
const LOCAL_PATH = /^(?!\s*[\\/]{2})(?:[a-z]:)?[^:?\p{Cc}]+$/iu

/** Opening anything but a plain document of this machine may run something. */
export function needsConfirmation(path: string): boolean {
  return !DOCUMENT.test(path) || !LOCAL_PATH.test(path)
}

const NAMED_KEYS: Record<string, string> = {
  tab: '{TAB}',
  enter: '{ENTER}',
  return: '{ENTER}',
  esc: '{ESC}',
  escape: '{ESC}',
  delete: '{DEL}',
  del: '{DEL}',
  backspace: '{BACKSPACE}',
  space: ' ',
  insert: '{INSERT}',
  up: '{UP}',
  down: '{DOWN}',
  left: '{LEFT}',
  right: '{RIGHT}',
  home: '{HOME}',
  end: '{END}',
  pageup: '{PGUP}',
  pagedown: '{PGDN}',
}
const MODIFIERS: Record<string, string> = { ctrl: '^', control: '^', alt: '%', shift: '+' }
const own = (table: Record<string, string>, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined)

/** "ctrl+shift+esc" in the notation of SendKeys, or null for what that can't express. */
export function toSendKeys(combination: string): string | null {
  const parts = combination
    .toLowerCase()
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean)
  const key = parts.pop()
  if (key === undefined) return null
  const modifiers = parts.map((part) => own(MODIFIERS, part))
  if (modifiers.includes(undefined)) return null
  const functionKey = /^f([1-9]|1[0-6])$/.test(key) ? `{${key.toUpperCase()}}` : undefined
  const sequence = functionKey ?? own(NAMED_KEYS, key) ?? (/^[a-z0-9]$/.test(key) ? key : undefined)
  return sequence === undefined ? null : modifiers.join('') + sequence
}
