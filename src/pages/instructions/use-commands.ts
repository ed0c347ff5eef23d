import { useCallback, useEffect, useRef, useState } from 'react'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import { desktopApi, isDeleted } from '../desktop-api.ts'
import {
  isInstructionInUse,
  type PipelineSettings,
  removeInstructionFromActiveIds,
  serializeActiveInstructionIds,
} from './pipeline-model.ts'

/** The instructions and which of them dictation uses, read again whenever something else changed them. */
export function useCommands(onChooseFailed: () => void) {
  const [instructions, setInstructions] = useState<readonly CustomInstruction[]>([])
  const [settings, setSettings] = useState<PipelineSettings | null>(null)
  const [isLoading, setIsLoading] = useState(true)
  const [hasFailed, setHasFailed] = useState(false)
  const latestLoad = useRef(0)
  /** Rises with every choice: settings that were read before one are out of date. */
  const choices = useRef(0)

  const reload = useCallback(async () => {
    latestLoad.current += 1
    const number = latestLoad.current
    const choice = choices.current
    setIsLoading(true)
    const answers = await Promise.all([desktopApi.instruction.getAll(), desktopApi.config.getAll()]).catch(() => null)
    if (number !== latestLoad.current) return
    const [list, config] = answers ?? []
    if (list?.success) setInstructions(list.data)
    if (config?.success && choice === choices.current) setSettings(config.data as unknown as PipelineSettings)
    setHasFailed(!list?.success)
    setIsLoading(false)
  }, [])

  useEffect(() => {
    void reload()
    const unsubscribe = desktopApi.app.onDataChanged(() => void reload())
    return () => {
      latestLoad.current += 1
      unsubscribe()
    }
  }, [reload])

  /** Shows the choice at once; where it can't be stored whole, nothing of it stays stored. */
  const choose = async (ids: readonly string[]) => {
    if (!settings) return
    const before = settings
    const activeInstructionId = serializeActiveInstructionIds(ids)
    const next = { activeInstructionId, defaultLLMAction: activeInstructionId ? 'custom' : 'none' }
    choices.current += 1
    const choice = choices.current
    setSettings(next)
    const keys = ['activeInstructionId', 'defaultLLMAction'] as const
    const stored = await Promise.all(keys.map((key) => store(key, next[key])))
    if (stored.every(Boolean)) return
    if (choice === choices.current) {
      await Promise.all(keys.filter((_, index) => stored[index]).map((key) => store(key, before[key])))
      setSettings(before)
    }
    onChooseFailed()
  }

  return { instructions, settings, isLoading, hasFailed, reload, choose: (ids: readonly string[]) => void choose(ids) }
}

function store(key: keyof PipelineSettings, value: string): Promise<boolean> {
  return desktopApi.config.set({ key, value }).then(
    ({ success }) => success,
    () => false,
  )
}

/** Deletes an instruction and takes it out of whatever dictation uses by now. */
export async function deleteInstruction(id: string): Promise<boolean> {
  if (!(await isDeleted(desktopApi.instruction.delete({ id })))) return false
  const config = await desktopApi.config.getAll().catch(() => null)
  const settings = config?.success ? (config.data as unknown as PipelineSettings) : null
  if (settings && isInstructionInUse(settings, id)) {
    const remaining = removeInstructionFromActiveIds(settings.activeInstructionId, id)
    await store('activeInstructionId', serializeActiveInstructionIds(remaining))
    if (remaining.length === 0) await store('defaultLLMAction', 'none')
  }
  return true
}
