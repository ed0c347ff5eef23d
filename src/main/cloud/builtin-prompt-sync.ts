import { getBuiltinInstructionDefaultPrompt } from '../../shared/instructions/builtin-instructions.ts'
import { isRecord } from '../../shared/is-record.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { outcomeOf } from './adapters/send-rows.ts'
import type { PushOutcome, SyncContext } from './sync-types.ts'

/** The presets that the phone has too, by their names there. */
const DESKTOP_TO_SERVER_BUILTIN: Readonly<Record<string, string>> = {
  'builtin-translate': 'translate_en',
  'builtin-summarize': 'summarize',
  'builtin-formal': 'formal',
  'builtin-explain-code': 'explain_code',
}

interface RemoteBuiltinPrompt {
  key: string
  prompt: string
  isDefault: boolean
}

export async function pushBuiltinPrompts({ remote }: SyncContext, ids: readonly string[]): Promise<PushOutcome[]> {
  const outcomes: PushOutcome[] = []
  for (const id of ids) {
    const key = Object.hasOwn(DESKTOP_TO_SERVER_BUILTIN, id) ? DESKTOP_TO_SERVER_BUILTIN[id] : undefined
    const prompt = promptOf(id)
    const parameters = {
      p_builtin_key: key,
      p_prompt: prompt !== null && isEdited(id, prompt) ? toServerPrompt(id, prompt) : null,
    }
    const send = () => remote.rpc('sync_set_builtin_instruction_prompt_v1', parameters)
    outcomes.push({ id, error: key && prompt !== null ? await outcomeOf(send) : null })
  }
  return outcomes
}

export async function fetchRemoteBuiltins({ remote }: SyncContext): Promise<RemoteBuiltinPrompt[]> {
  const reply = await remote.rpc('sync_list_builtin_instructions_v1', {})
  if (!Array.isArray(reply)) return []
  return reply
    .filter(isRecord)
    .flatMap(({ builtin_key: key, prompt, is_default: isDefault }) =>
      typeof key === 'string' && typeof prompt === 'string' ? [{ key, prompt, isDefault: isDefault === true }] : [],
    )
}

/** For the first comparison with the server. A preset at its default never replaces one edited on the phone. */
export function editedBuiltinsDifferingFrom(remote: readonly RemoteBuiltinPrompt[]): string[] {
  return Object.entries(DESKTOP_TO_SERVER_BUILTIN)
    .filter(([id, key]) => {
      const prompt = promptOf(id)
      const known = remote.find((builtin) => builtin.key === key)
      return prompt !== null && isEdited(id, prompt) && known?.prompt !== toServerPrompt(id, prompt)
    })
    .map(([id]) => id)
}

/** Answers how many presets changed. */
export function applyRemoteBuiltins(
  remote: readonly RemoteBuiltinPrompt[],
  pending: ReadonlyMap<string, unknown>,
): number {
  let changes = 0
  for (const { key, prompt: remotePrompt, isDefault } of remote) {
    const [id] = Object.entries(DESKTOP_TO_SERVER_BUILTIN).find(([, serverKey]) => serverKey === key) ?? []
    const prompt = id === undefined || pending.has(id) ? null : promptOf(id)
    if (id === undefined || prompt === null) continue
    const next = isDefault ? getBuiltinInstructionDefaultPrompt(id) : remotePrompt
    const differs = isDefault ? isEdited(id, prompt) : toServerPrompt(id, prompt) !== remotePrompt
    if (differs && next !== null && getCustomInstructionService().applyRemoteBuiltinPrompt(id, next)) changes++
  }
  return changes
}

function promptOf(id: string): string | null {
  return getCustomInstructionService().getById(id)?.prompt ?? null
}

function isEdited(id: string, prompt: string): boolean {
  const original = getBuiltinInstructionDefaultPrompt(id)
  return original !== null && prompt.trim() !== original.trim()
}

/** The phone translates into English only. */
function toServerPrompt(id: string, prompt: string): string {
  return id === 'builtin-translate' ? prompt.replaceAll('{{targetLanguage}}', 'English') : prompt
}
