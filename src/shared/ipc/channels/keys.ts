import type { KeyBindingActionId, KeyBindingMap } from '../../keys/actions.ts'
import type { KeyBinding } from '../../keys/binding.ts'
import type {
  KeyBindingChangedEvent,
  KeyBindingTriggerNotice,
  KeyBindingValidateReply,
  SetBindingsRequest,
} from '../../keys/requests.ts'
import { request, toAllWindows, withoutPage } from '../channel.ts'

export const keysChannels = {
  KEYBINDING: {
    'keybinding:getMap': request<void, KeyBindingMap>(),
    'keybinding:setBindings': request<SetBindingsRequest>(),
    'keybinding:resetAction': request<{ actionId: KeyBindingActionId }>(),
    'keybinding:resetAll': withoutPage(request()),
    'keybinding:validate': request<{ actionId: KeyBindingActionId; binding: KeyBinding }, KeyBindingValidateReply>(),
    'keybinding:isEnabled': request<void, boolean>(),
    'keybinding:setEnabled': request<{ enabled: boolean }>(),
    /** The letters and signs by their place on an American keyboard, each with the key that it is in the user's layout. */
    'keybinding:setLayout': request<{
      codes: [place: number, code: number][]
      signs: [code: number, sign: string][]
    }>(),
    /** What the keys for signs write in the user's layout. */
    'keybinding:getSigns': request<void, [code: number, sign: string][]>(),
    /** While a page records a shortcut, pressing it must not fire the action that has it now. */
    'keybinding:beginCapture': request(),
    'keybinding:endCapture': request(),
    'keybinding:triggered': withoutPage(toAllWindows<KeyBindingTriggerNotice>()),
    'keybinding:changed': toAllWindows<KeyBindingChangedEvent>(),
  },
} as const
