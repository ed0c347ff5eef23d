import type { EngineScript, Fault } from './script.ts'

type Scripted = typeof import('./scripted.ts')

/** Whether a test steers the engine. An installed one has nothing that could: `development.ts` brings it. */
export let isScripted = false
export let readScript = (): EngineScript => ({})
export let takeFault = (_path: string): Fault | undefined => undefined
export let scriptedRecogniser: Scripted['scriptedRecogniser']
export let scriptedTransfer: Scripted['scriptedTransfer']
export let scriptedTurns: Scripted['scriptedTurns']

export function steerBy(script: typeof import('./script.ts'), scripted: Scripted): void {
  isScripted = true
  ;({ readScript, takeFault } = script)
  ;({ scriptedRecogniser, scriptedTransfer, scriptedTurns } = scripted)
}
