import { randomUUID } from 'node:crypto'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { createBuiltinInstructions } from '../../shared/instructions/builtin-instructions.ts'
import {
  type CustomInstruction,
  type InstructionDraft,
  validateInstructionDraft,
} from '../../shared/instructions/instruction-policy.ts'
import type { CollectionFactory } from '../data/account-scoped-list.ts'
import { PresetList } from '../data/preset-list.ts'
import { changedFields, syncQueue } from '../data/sync-queue.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'

const OWN = 'custom_instructions'
const BUILTIN = 'builtin_instructions'
const DEFAULT_ICON = 'Extension'

const log = getLogger('CustomInstructionService')

/** The account's library of instructions: six presets, whose prompts can be edited, and the user's own. */
export class CustomInstructionService {
  readonly #factory: CollectionFactory | undefined
  #list: PresetList<CustomInstruction> | undefined

  constructor(factory?: CollectionFactory) {
    this.#factory = factory
  }

  initialize(): void {
    if (!this.#list) this.#loadInstructions()
  }

  getAll(): CustomInstruction[] {
    return [...this.#items].sort((one, other) => one.order - other.order)
  }

  getById(id: string): CustomInstruction | null {
    return this.#list?.find(id) ?? null
  }

  create({ name = '', description, prompt = '', icon }: InstructionDraft): CustomInstruction {
    assertValidDraft({ name, description, prompt })
    this.initialize()
    const now = Date.now()
    const created: CustomInstruction = {
      id: randomUUID(),
      name: name.trim(),
      description,
      prompt,
      icon: icon || DEFAULT_ICON,
      isBuiltin: false,
      order: this.#items.length,
      createdAt: now,
      updatedAt: now,
    }
    this.#list?.put(created)
    syncQueue.pushOne(OWN, created.id, [])
    log.info(`Custom instruction created: ${created.id}`)
    return created
  }

  /** Of a preset only the prompt can change. */
  update(id: string, patch: Partial<InstructionDraft>): CustomInstruction | null {
    const instruction = this.getById(id)
    if (!instruction) return null
    const changes = pickGiven(patch, instruction.isBuiltin ? ['prompt'] : ['name', 'description', 'prompt', 'icon'])
    assertValidDraft(changes)
    if (instruction.isBuiltin && changes.prompt === undefined) {
      this.#list?.replace(this.#items)
      return instruction
    }
    const updated = { ...instruction, ...changes, updatedAt: Date.now() }
    this.#list?.put(updated)
    syncQueue.pushOne(instruction.isBuiltin ? BUILTIN : OWN, id, changedFields(instruction, updated))
    return updated
  }

  delete(id: string): boolean {
    if (this.getById(id)?.isBuiltin) log.warn(`Cannot delete builtin instruction: ${id}`)
    if (!this.removeRemote(id)) return false
    syncQueue.pushDelete(OWN, id)
    log.info(`Custom instruction deleted: ${id}`)
    return true
  }

  /** Instructions that the list doesn't name follow those that it names. */
  reorder(ids: readonly string[]): void {
    this.initialize()
    const now = Date.now()
    const changed: CustomInstruction[] = []
    const taken = new Map<string, CustomInstruction>()
    const take = (instruction: CustomInstruction, order: number) => {
      const moved = order === instruction.order ? instruction : { ...instruction, order, updatedAt: now }
      if (moved !== instruction) changed.push(moved)
      taken.set(moved.id, moved)
    }
    for (const [position, id] of ids.entries()) {
      const instruction = taken.has(id) ? null : this.getById(id)
      if (instruction) take(instruction, position)
    }
    for (const instruction of this.#items) if (!taken.has(instruction.id)) take(instruction, taken.size)
    this.#list?.replace([...taken.values()])
    for (const { id, isBuiltin } of changed) if (!isBuiltin) syncQueue.pushOne(OWN, id, ['order'])
  }

  resetBuiltins(): void {
    this.initialize()
    const presets = createBuiltinInstructions(Date.now())
    this.#list?.replace([...presets, ...this.#items.filter(({ isBuiltin }) => !isBuiltin)])
    for (const { id } of presets) syncQueue.pushOne(BUILTIN, id)
    log.info('Builtin instructions reset')
  }

  /** Changes that came from another device are stored, but not sent back. */
  applyRemote(instruction: CustomInstruction): void {
    this.initialize()
    this.#list?.putRemote(instruction)
  }

  applyRemoteBuiltinPrompt(id: string, prompt: string): boolean {
    const instruction = this.getById(id)
    if (!instruction?.isBuiltin || instruction.prompt === prompt) return false
    this.#list?.put({ ...instruction, prompt, updatedAt: Date.now() })
    return true
  }

  removeRemote(id: string): boolean {
    return this.#list?.removeOwn(id) ?? false
  }

  dispose(): void {
    log.info('CustomInstructionService disposed')
  }

  get #items(): readonly CustomInstruction[] {
    return this.#list?.items ?? []
  }

  #loadInstructions(): void {
    const list = new PresetList<CustomInstruction>({
      name: 'custom-instructions',
      failures: { open: 'Failed to load instructions', save: 'Failed to save instructions' },
      presets: () => createBuiltinInstructions(Date.now()),
      readLegacy: readLegacyInstructions,
      factory: this.#factory,
      combine: withMissingBuiltins,
      savesLoaded: 'never',
    })
    this.#list = list
    list.followAccount({
      onLoaded: () =>
        log.info(`CustomInstructionService reloaded for account scope (${list.items.length} instructions)`),
    })
    log.info(`CustomInstructionService initialized (${list.items.length} instructions)`)
  }
}

let service: CustomInstructionService | undefined

export function getCustomInstructionService(): CustomInstructionService {
  service ??= new CustomInstructionService()
  return service
}

function assertValidDraft(draft: Partial<InstructionDraft>): void {
  const problem = validateInstructionDraft(draft)
  if (!problem) return
  const { field, reason, max } = problem
  const words = reason === 'empty' ? 'is empty' : `is too long (max ${max} characters)`
  const error = new VyraError(ErrorCode.ConfigInvalidValue, `Instruction ${field} ${words}`, {
    field,
    ...(reason !== 'empty' && { max }),
  })
  throw error.because('mobile.commands.syncError.validation')
}

/** Presets that are new in this version come first, and everything is numbered anew. */
function withMissingBuiltins(
  stored: readonly CustomInstruction[],
  presets: readonly CustomInstruction[],
): CustomInstruction[] {
  const missing = presets.filter((preset) => !stored.some(({ id }) => id === preset.id))
  if (missing.length === 0) return [...stored]
  return [...missing, ...stored].map((instruction, order) => ({ ...instruction, order }))
}

/** Where instructions were kept before they belonged to accounts. */
function readLegacyInstructions(): CustomInstruction[] | undefined {
  const legacy = configGet('customInstructions')
  return Array.isArray(legacy) && legacy.length > 0 ? (legacy as CustomInstruction[]) : undefined
}

function pickGiven<Field extends keyof InstructionDraft>(
  patch: Partial<InstructionDraft>,
  fields: Field[],
): Partial<Pick<InstructionDraft, Field>> {
  const given = fields.filter((field) => patch[field] !== undefined)
  return Object.fromEntries(given.map((field) => [field, patch[field]])) as Partial<Pick<InstructionDraft, Field>>
}
