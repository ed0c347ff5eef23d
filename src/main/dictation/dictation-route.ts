import type { DictationAction } from '../../shared/dictation/session.ts'

/** What becomes of a transcript before it is inserted. */
export type ZaredLlmRoute =
  | { kind: 'insert-raw'; reason: 'none' | 'llm-unavailable' }
  | { kind: 'action'; action: string }
  | { kind: 'instruction'; instructionId: string | null; source: 'override' | 'active' }
  | { kind: 'chain'; chainId: string }
  /** What the user says is to be done with the selected text. */
  | { kind: 'request'; request: string }

interface RouteInput {
  defaultAction: string
  /** From a spoken command. */
  overrideInstructionId: string | null
  activeChainId: string | null
  activeInstructionId: string | null
  localLlmAvailable: boolean
  backend: string
}

export type ModelRoute = Exclude<ZaredLlmRoute, { kind: 'insert-raw' }>

export function routeUsesLlm(route: ZaredLlmRoute): route is ModelRoute {
  return route.kind !== 'insert-raw'
}

/** Instructions of the user may be about what the screen shows. */
export function isInformed(route: ZaredLlmRoute): boolean {
  return route.kind === 'instruction' || route.kind === 'chain'
}

/** The command hotkey always asks a model. */
export function actionForHotkey(defaultAction: string, actionId: DictationAction): string {
  return actionId === 'command' && defaultAction === 'none' ? 'refine' : defaultAction
}

function resolveDesiredRoute(input: RouteInput): ZaredLlmRoute {
  const { defaultAction, overrideInstructionId, activeChainId, activeInstructionId } = input
  if (overrideInstructionId) return { kind: 'instruction', instructionId: overrideInstructionId, source: 'override' }
  if (defaultAction === 'none') return { kind: 'insert-raw', reason: 'none' }
  if (defaultAction === 'chain' && activeChainId) return { kind: 'chain', chainId: activeChainId }
  if (defaultAction === 'custom') {
    return { kind: 'instruction', instructionId: activeInstructionId || null, source: 'active' }
  }
  return { kind: 'action', action: defaultAction }
}

/** The wanted route, or raw text where the local model server is wanted and not there. */
export function resolveZaredLlmRoute(input: RouteInput): ZaredLlmRoute {
  const route = resolveDesiredRoute(input)
  const isMissing = input.backend === 'local' && !input.localLlmAvailable
  return routeUsesLlm(route) && isMissing ? { kind: 'insert-raw', reason: 'llm-unavailable' } : route
}
