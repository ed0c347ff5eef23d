import type { WebContents } from 'electron'
import { ErrorCode, type IPCFailure, ipcError } from '../../shared/errors.ts'
import {
  createDefaultBindingMap,
  detectBindingConflicts,
  findActionSpec,
  isKeyBindingActionId,
  type KeyBindingActionId,
  type KeyBindingMap,
} from '../../shared/keys/actions.ts'
import { bindingKey, type KeyBinding, normalizeBinding } from '../../shared/keys/binding.ts'
import type { KeyBindingValidateReply } from '../../shared/keys/requests.ts'
import { isKeyBinding } from '../../shared/keys/stored-map.ts'
import { validateBinding } from '../../shared/keys/validation.ts'
import { broadcastToAllWindows } from '../ipc/broadcast.ts'
import { handle } from '../ipc/handle.ts'
import { configGet, configSet, loadKeyBindings, saveKeyBindings } from '../settings/config-service.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { getKeyBindingService } from './key-binding-service.ts'
import { readKeySigns, setKeySigns } from './key-signs.ts'

export function registerKeyBindingHandlers(): void {
  const code = ErrorCode.HotkeyRegistrationFailed
  handle('keybinding:getMap', () => loadKeyBindings(), { code })
  handle('keybinding:setBindings', (request) => setBindings(request?.actionId, request?.bindings), {
    code,
    message: ({ actionId }) => `Failed to set bindings for "${actionId}"`,
  })
  handle(
    'keybinding:resetAction',
    (request) => {
      const spec = findActionSpec(String(request?.actionId))
      if (!spec) return unknownAction(request?.actionId)
      applyMap({ ...loadKeyBindings(), [spec.id]: spec.defaultBindings.map((binding) => ({ ...binding })) })
    },
    { code, message: ({ actionId }) => `Failed to reset "${actionId}"` },
  )
  handle('keybinding:resetAll', () => applyMap(createDefaultBindingMap()), {
    code,
    message: 'Failed to reset key bindings',
  })
  handle('keybinding:validate', (request) => validate(request?.actionId, request?.binding), { code })
  handle('keybinding:isEnabled', () => configGet('hotkeyEnabled') && getKeyBindingService().startError === null, {
    code,
  })
  handle('keybinding:setEnabled', (request) => setEnabled(request?.enabled === true), { code, keepsCode: true })
  handle(
    'keybinding:setLayout',
    ({ codes, signs }) => {
      getKeyBindingService().keyboard.setLayout(codes)
      setKeySigns(signs)
    },
    { code },
  )
  handle('keybinding:getSigns', () => [...readKeySigns()], { code })
  handle('keybinding:beginCapture', (_, event) => beginCapture(event.sender), { code })
  handle('keybinding:endCapture', (_, event) => captures.get(event.sender)?.(), { code })
  connectTriggerRelay()
}

/** All or nothing: the first binding that can't be taken ends the request, and nothing is stored. */
function setBindings(actionId: unknown, candidates: unknown): IPCFailure | undefined {
  if (!isKeyBindingActionId(actionId)) return unknownAction(actionId)
  if (!Array.isArray(candidates)) {
    return ipcError(ErrorCode.HotkeyRegistrationFailed, `Bindings for "${actionId}" must be an array`)
  }
  const map = loadKeyBindings()
  const accepted = new Map<string, KeyBinding>()
  for (const candidate of candidates as unknown[]) {
    if (!isKeyBinding(candidate)) return malformed(actionId)
    const binding = normalizeBinding(candidate)
    const { valid, reason, reasonKey } = validateBinding(binding)
    if (!valid) {
      const message = `Binding rejected for "${actionId}": ${reason}`
      return ipcError(ErrorCode.HotkeySystemReserved, message, { reason, reasonKey })
    }
    const conflicts = detectBindingConflicts(actionId, binding, map).map((conflict) => conflict.actionId)
    if (conflicts.length > 0) {
      const message = `Binding for "${actionId}" conflicts with ${conflicts.join(', ')}`
      return ipcError(ErrorCode.HotkeyConflict, message, { conflicts })
    }
    const key = bindingKey(binding)
    if (!accepted.has(key)) accepted.set(key, binding)
  }
  applyMap({ ...map, [actionId]: [...accepted.values()] })
}

function validate(actionId: unknown, binding: unknown): KeyBindingValidateReply | IPCFailure {
  if (!isKeyBindingActionId(actionId)) return unknownAction(actionId)
  if (!isKeyBinding(binding)) return malformed(actionId)
  const normalized = normalizeBinding(binding)
  return {
    validation: validateBinding(normalized),
    conflicts: detectBindingConflicts(actionId, normalized, loadKeyBindings()),
  }
}

function setEnabled(enabled: boolean): void {
  configSet('hotkeyEnabled', enabled)
  const service = getKeyBindingService()
  if (!enabled) {
    service.stop()
    return
  }
  service.loadFromConfig()
  service.start()
  if (service.startError) throw service.startError
}

function applyMap(map: KeyBindingMap): void {
  const stored = saveKeyBindings(map)
  getKeyBindingService().loadFromConfig()
  broadcastToAllWindows('keybinding:changed', { map: stored })
}

const captures = new Map<WebContents, () => void>()

/** The pause ends with the page that asked for it, or the shortcuts would stay dead. */
function beginCapture(page: WebContents): void {
  if (captures.has(page)) return
  getKeyBindingService().setPaused(true)
  const onNavigation = ({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) => {
    if (isMainFrame && !isSameDocument) end()
  }
  const end = () => {
    captures.delete(page)
    getKeyBindingService().setPaused(captures.size > 0)
    page.off('destroyed', end)
    page.off('render-process-gone', end)
    page.off('did-start-navigation', onNavigation)
  }
  captures.set(page, end)
  page.on('destroyed', end)
  page.on('render-process-gone', end)
  page.on('did-start-navigation', onNavigation)
}

let disconnectRelay: (() => void) | undefined

/** Tells every window which action was triggered, and no more than that. */
function connectTriggerRelay(): void {
  disconnectRelay?.()
  const service = getKeyBindingService()
  const relay = ({ actionId, type, isDoublePress }: KeyBindingTriggerEvent) =>
    broadcastToAllWindows('keybinding:triggered', { actionId, type, isDoublePress })
  service.on('triggered', relay)
  disconnectRelay = () => service.off('triggered', relay)
}

function unknownAction(actionId: unknown): IPCFailure {
  return ipcError(ErrorCode.HotkeyRegistrationFailed, `Unknown key binding action: ${String(actionId)}`)
}

function malformed(actionId: KeyBindingActionId): IPCFailure {
  return ipcError(ErrorCode.HotkeyRegistrationFailed, `Malformed binding for "${actionId}"`)
}
