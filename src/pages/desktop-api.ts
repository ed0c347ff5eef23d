import { type Failure, type IPCResult, reasonOf, unsentFailure } from '../shared/errors.ts'
import type { DesktopApi } from '../shared/ipc/bridge.ts'

declare global {
  interface Window {
    /** Put there by the bridge before the page's scripts run. */
    readonly desktopApi: DesktopApi
  }
}

export const desktopApi: DesktopApi = window.desktopApi

export type Answer<Data> = { success: true; data: Data } | { success: false; error: Failure }

export function answerOf<Data>(request: Promise<IPCResult<Data>>): Promise<Answer<Data>> {
  return request.catch((thrown: unknown) => ({ success: false, error: unsentFailure(thrown) }))
}

/** Whether it failed because what it is about isn't there: another device may have deleted it. */
export function isGone(answer: Answer<unknown>): boolean {
  return !answer.success && reasonOf(answer.error)?.key === 'error.gone'
}

/** Whether what was to be deleted is no longer there. */
export async function isDeleted(request: Promise<IPCResult<unknown>>): Promise<boolean> {
  const answer = await answerOf(request)
  return answer.success || isGone(answer)
}

/** Hands on what a request answers. A failure changes nothing: what was known stays on screen. */
export function whenAnswered<Data>(request: Promise<IPCResult<Data>>, take: (data: Data) => void): void {
  request.then(
    (answer) => {
      if (answer.success) take(answer.data)
    },
    () => undefined,
  )
}

/** Takes a state once and then every change; an answer that a change has overtaken is dropped. */
export function follow<State>(
  request: Promise<IPCResult<State>>,
  subscribe: (listener: (state: State) => void) => () => void,
  take: (state: State) => void,
): () => void {
  let overtaken = false
  const unsubscribe = subscribe((state) => {
    overtaken = true
    take(state)
  })
  whenAnswered(request, (state) => {
    if (!overtaken) take(state)
  })
  return () => {
    overtaken = true
    unsubscribe()
  }
}
