export interface LlmChainStep {
  instructionId: string
  /** "original" works on the text that the chain was given, anything else on the result of the step before. */
  inputSource: string
}

/** Instructions that run one after the other, each as a model call of its own. */
export interface LlmChain {
  id: string
  name: string
  steps: LlmChainStep[]
  createdAt: number
  updatedAt: number
}

export interface ChainProgress {
  chainId: string
  /** Counted from 1. */
  currentStep: number
  totalSteps: number
  stepName: string
  /** What the step before made of the text. */
  intermediateText: string
}

export interface ChainResult {
  chainId: string
  finalText: string
  steps: { instructionId: string; output: string; durationMs: number }[]
  totalDurationMs: number
}
