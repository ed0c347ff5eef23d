import { randomUUID } from 'node:crypto'
import type { ChainResult, LlmChain, LlmChainStep } from '../../shared/dictation/chains.ts'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { commandTask, resolveTargetLanguage } from '../language/prompts.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getCustomInstructionService } from './custom-instruction-service.ts'

const log = getLogger('chain-service')

/** Runs several instructions in turn and reports how far it is. Chains belong to the machine, not to an account. */
export class ChainService {
  #chains: LlmChain[] = []
  #isLoaded = false
  /** Of the run in progress; a new run stops an older one. */
  #run: AbortController | null = null

  initialize(): void {
    if (this.#isLoaded) return
    this.#isLoaded = true
    this.#chains = loadChains()
    log.info(`ChainService initialized (${this.#chains.length} chains)`)
  }

  getAll(): LlmChain[] {
    return [...this.#chains]
  }

  getById(id: string): LlmChain | null {
    return this.#chains.find((chain) => chain.id === id) ?? null
  }

  create({ name, steps }: { name: string; steps: LlmChainStep[] }): LlmChain {
    const now = Date.now()
    const chain = { id: randomUUID(), name: requireName(name), steps, createdAt: now, updatedAt: now }
    this.#replace([...this.#chains, chain])
    log.info(`Chain created: ${chain.id} (${steps.length} steps)`)
    return chain
  }

  update({ id, name, steps }: { id: string; name?: string; steps?: LlmChainStep[] }): LlmChain {
    const chain = this.#require(id)
    const changed = {
      ...chain,
      name: name === undefined ? chain.name : requireName(name),
      steps: steps ?? chain.steps,
      updatedAt: Date.now(),
    }
    this.#replace(this.#chains.map((other) => (other === chain ? changed : other)))
    log.info(`Chain updated: ${changed.id}`)
    return changed
  }

  delete(id: string): void {
    const chain = this.#require(id)
    this.#replace(this.#chains.filter((other) => other !== chain))
    log.info(`Chain deleted: ${chain.id}`)
  }

  async execute(chainId: string, inputText: string, heard?: string, ownWords = inputText): Promise<ChainResult> {
    const { steps } = this.#require(chainId)
    const total = steps.length
    if (total === 0) throw new VyraError(ErrorCode.ChainExecutionFailed, 'Chain has no steps')
    this.#run?.abort()
    const run = new AbortController()
    this.#run = run

    const started = Date.now()
    const targetLanguage = resolveTargetLanguage(null, ownWords, heard)
    const result: ChainResult = { chainId, finalText: inputText, steps: [], totalDurationMs: 0 }
    log.info(`Executing chain ${chainId} (${total} steps) with input length ${inputText.length}`)
    try {
      for (const [index, { instructionId, inputSource }] of steps.entries()) {
        const currentStep = index + 1
        if (run.signal.aborted) throw cancelled(`at step ${currentStep}/${total}`)
        const instruction = getCustomInstructionService().getById(instructionId)
        if (!instruction) {
          const problem = `Instruction not found for step ${currentStep}: ${instructionId}`
          throw new VyraError(ErrorCode.ChainStepFailed, problem)
        }
        const progress = { chainId, currentStep, totalSteps: total, stepName: instruction.name }
        safeSendToRenderer('chain:progress', { ...progress, intermediateText: result.finalText })

        const stepStarted = Date.now()
        const input = inputSource === 'original' ? inputText : result.finalText
        const { text, task } = commandTask([instruction], input, targetLanguage, input === inputText ? ownWords : input)
        try {
          result.finalText = (await getLlmGateway().generate(text, task, { signal: run.signal })).text
        } catch (thrown) {
          if (run.signal.aborted) throw cancelled(`during step ${currentStep}/${total}`)
          throw errorFrom(thrown, ErrorCode.ChainStepFailed, `Step ${currentStep} ("${instruction.name}") failed`)
        }
        const durationMs = Date.now() - stepStarted
        result.steps.push({ instructionId, output: result.finalText, durationMs })
        log.info(`Chain step ${currentStep}/${total} completed in ${durationMs}ms`)
      }
    } finally {
      if (this.#run === run) this.#run = null
    }
    result.totalDurationMs = Date.now() - started
    log.info(`Chain ${chainId} completed in ${result.totalDurationMs}ms`)
    return result
  }

  cancelExecution(): void {
    this.#run?.abort()
    log.info('Chain execution cancel requested')
  }

  dispose(): void {
    this.#run?.abort()
    log.info('ChainService disposed')
  }

  #require(id: string): LlmChain {
    const chain = this.getById(id)
    if (chain) return chain
    throw new VyraError(ErrorCode.ChainNotFound, `Chain not found: ${id}`)
  }

  #replace(chains: LlmChain[]): void {
    this.#chains = chains
    try {
      configSet('llmChains', chains)
    } catch (thrown) {
      log.warn(`Failed to save chains: ${causeOf(thrown)}`)
    }
  }
}

let service: ChainService | undefined

export function getChainService(): ChainService {
  if (!service) {
    service = new ChainService()
    service.initialize()
  }
  return service
}

function loadChains(): LlmChain[] {
  try {
    const stored = configGet('llmChains')
    return Array.isArray(stored) ? (stored as LlmChain[]) : []
  } catch {
    return []
  }
}

function requireName(name: string): string {
  const trimmed = name.trim()
  if (trimmed) return trimmed
  throw new VyraError(ErrorCode.ConfigInvalidValue, 'Chain name is empty')
}

function cancelled(where: string): VyraError {
  log.info(`Chain execution cancelled ${where}`)
  return new VyraError(ErrorCode.ChainCancelled, 'Chain execution cancelled')
}
