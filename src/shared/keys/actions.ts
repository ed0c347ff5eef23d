import type { TextKey } from '../texts/text-key.ts'
import { bindingKey, type KeyBinding, kb, MODIFIER_FLAGS, type ModifierFlag, VK } from './binding.ts'

export type KeyBindingActionId =
  | 'dictation'
  | 'hands-free'
  | 'command'
  | 'caption'
  | 'history-popup'
  | 'command-popup'
  | 'screen-ocr'
  | 'suggestion-accept'
  | 'suggestion-accept-word'
  | 'suggestion-next'
  | 'suggestion-prev'
  | 'suggestion-dismiss'

export type KeyBindingActionGroup = 'zared' | 'window' | 'input'

interface KeyBindingActionSpec {
  readonly id: KeyBindingActionId
  readonly group: KeyBindingActionGroup
  readonly labelKey: TextKey
  readonly descriptionKey: TextKey
  /** The action lasts as long as its binding is held. */
  readonly holdMode: boolean
  /** The action fires on the second of two quick presses, and only then. */
  readonly doublePress: boolean
  readonly defaultBindings: readonly KeyBinding[]
}

/** All twelve actions in table order, each with canonical, distinct bindings; an empty list stays empty. */
export type KeyBindingMap = Record<KeyBindingActionId, KeyBinding[]>

export interface BindingConflict {
  actionId: KeyBindingActionId
}

type CamelCase<Name> = Name extends `${infer First}-${infer Rest}` ? `${First}${Capitalize<CamelCase<Rest>>}` : Name

export function actionLabelKey(id: KeyBindingActionId): `keybinding.action.${CamelCase<KeyBindingActionId>}` {
  const name = id.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
  return `keybinding.action.${name as CamelCase<KeyBindingActionId>}`
}

function action(
  id: KeyBindingActionId,
  group: KeyBindingActionGroup,
  code: number,
  modifiers: readonly ModifierFlag[] = [],
  press: { holdMode?: boolean; doublePress?: boolean } = {},
): KeyBindingActionSpec {
  const labelKey = actionLabelKey(id)
  const flags = Object.fromEntries(MODIFIER_FLAGS.map((flag) => [flag, modifiers.includes(flag)]))
  return Object.freeze({
    id,
    group,
    labelKey,
    descriptionKey: `${labelKey}.desc`,
    holdMode: press.holdMode ?? false,
    doublePress: press.doublePress ?? false,
    defaultBindings: Object.freeze([Object.freeze(kb(code, flags))]),
  })
}

/** Dictation and hands-free share a key: holding it dictates, two quick presses start hands-free. */
export const KEYBINDING_ACTIONS: readonly KeyBindingActionSpec[] = Object.freeze([
  action('dictation', 'zared', VK.AltRight, [], { holdMode: true }),
  action('hands-free', 'zared', VK.AltRight, [], { doublePress: true }),
  action('command', 'zared', VK.AltRight, ['ctrl']),
  action('caption', 'zared', VK.AltRight, ['ctrl', 'shift']),
  action('history-popup', 'window', 86, ['ctrl', 'shift']),
  action('command-popup', 'window', 67, ['ctrl', 'shift']),
  action('screen-ocr', 'window', 79, ['ctrl', 'alt']),
  action('suggestion-accept', 'input', VK.Enter, ['ctrl', 'alt']),
  action('suggestion-accept-word', 'input', VK.Space, ['ctrl', 'alt']),
  action('suggestion-next', 'input', VK.ArrowDown, ['ctrl', 'alt']),
  action('suggestion-prev', 'input', VK.ArrowUp, ['ctrl', 'alt']),
  action('suggestion-dismiss', 'input', VK.Backspace, ['ctrl', 'alt']),
])

const ACTION_INDEX: ReadonlyMap<string, KeyBindingActionSpec> = new Map(
  KEYBINDING_ACTIONS.map((spec) => [spec.id, spec]),
)

export function findActionSpec(id: string): KeyBindingActionSpec | undefined {
  return ACTION_INDEX.get(id)
}

export function isKeyBindingActionId(value: unknown): value is KeyBindingActionId {
  return typeof value === 'string' && ACTION_INDEX.has(value)
}

export function createDefaultBindingMap(): KeyBindingMap {
  return Object.fromEntries(
    KEYBINDING_ACTIONS.map((spec) => [spec.id, spec.defaultBindings.map((binding) => ({ ...binding }))]),
  ) as KeyBindingMap
}

/** The other actions with this binding; a single and a double press of one key live side by side. */
export function detectBindingConflicts(
  targetId: string,
  binding: KeyBinding,
  map: Partial<KeyBindingMap>,
): BindingConflict[] {
  const key = bindingKey(binding)
  const target = findActionSpec(targetId)
  return KEYBINDING_ACTIONS.filter(
    (other) =>
      other.id !== targetId &&
      (!target || other.doublePress === target.doublePress) &&
      (map[other.id] ?? []).some((used) => bindingKey(used) === key),
  ).map((other) => ({ actionId: other.id }))
}
