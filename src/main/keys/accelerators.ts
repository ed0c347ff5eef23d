import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import { type KeyBinding, VK } from '../../shared/keys/binding.ts'
import { findKeyCatalogEntry } from '../../shared/keys/catalog.ts'

/** The shortcut of one action, as the registration with the system needs it. */
export interface ActionBinding {
  actionId: KeyBindingActionId
  binding: KeyBinding
}

interface FeatureFlags {
  suggestionEnabled: boolean
  screenOcrAvailable?: boolean
}

const SUGGESTION_ACTIONS: ReadonlySet<string> = new Set([
  'suggestion-accept',
  'suggestion-accept-word',
  'suggestion-next',
  'suggestion-prev',
  'suggestion-dismiss',
])

/** macOS sounds an alert at a combination that nobody takes; elsewhere a reservation only takes keys away. */
const RESERVING_PLATFORMS: ReadonlySet<string> = new Set(['darwin'])

const NAMED_KEYS = new Map<number, string>([
  [VK.Space, 'Space'],
  [VK.Enter, 'Return'],
  [VK.Escape, 'Esc'],
  [VK.Backspace, 'Backspace'],
  [VK.Tab, 'Tab'],
  [VK.Insert, 'Insert'],
  [VK.Delete, 'Delete'],
  [VK.Home, 'Home'],
  [VK.End, 'End'],
  [VK.PageUp, 'PageUp'],
  [VK.PageDown, 'PageDown'],
  [VK.ArrowLeft, 'Left'],
  [VK.ArrowUp, 'Up'],
  [VK.ArrowRight, 'Right'],
  [VK.ArrowDown, 'Down'],
  [VK.PrintScreen, 'PrintScreen'],
  [VK.NumLock, 'Numlock'],
  [VK.ScrollLock, 'Scrolllock'],
])

/** The key's name in an accelerator text; modifier, lock and keypad keys have none. */
function vkToAcceleratorKey(vk: number): string | null {
  const named = NAMED_KEYS.get(vk)
  if (named) return named
  const entry = findKeyCatalogEntry('keyboard', vk)
  switch (entry?.group) {
    case 'letter':
    case 'digit':
    case 'function':
    case 'punctuation':
      return entry.label
    default:
      return null
  }
}

export function bindingToAccelerator(binding: KeyBinding, platform: string): string | null {
  const key = binding.device === 'keyboard' ? vkToAcceleratorKey(binding.code) : null
  if (key === null) return null
  const meta = platform === 'darwin' ? 'Cmd' : 'Super'
  const modifiers = [binding.ctrl && 'Control', binding.alt && 'Alt', binding.shift && 'Shift', binding.meta && meta]
  return [...modifiers.filter(Boolean), key].join('+')
}

function isKeyBindingActionFeatureEnabled(actionId: string, flags: FeatureFlags): boolean {
  if (SUGGESTION_ACTIONS.has(actionId)) return flags.suggestionEnabled
  if (actionId === 'screen-ocr') return flags.screenOcrAvailable === true
  return true
}

/** The combinations to keep from other applications for as long as the program runs. */
export function acceleratorsToReserve(
  bindings: readonly ActionBinding[],
  context: { platform: string; flags: FeatureFlags },
): string[] {
  if (!RESERVING_PLATFORMS.has(context.platform)) return []
  const enabled = bindings.filter(({ actionId }) => isKeyBindingActionFeatureEnabled(actionId, context.flags))
  return distinctAccelerators(enabled, context.platform)
}

/** The combinations to keep from the focused application while a suggestion is on the screen. */
export function suggestionCaptureAccelerators(
  bindings: readonly ActionBinding[],
  platform: string,
  alreadyReserved: ReadonlySet<string> = new Set(),
): string[] {
  const ofSuggestions = bindings.filter(({ actionId }) => SUGGESTION_ACTIONS.has(actionId))
  return distinctAccelerators(ofSuggestions, platform).filter((accelerator) => !alreadyReserved.has(accelerator))
}

function distinctAccelerators(bindings: readonly ActionBinding[], platform: string): string[] {
  const accelerators = bindings.map(({ binding }) => bindingToAccelerator(binding, platform))
  return [...new Set(accelerators.filter((accelerator) => accelerator !== null))]
}
