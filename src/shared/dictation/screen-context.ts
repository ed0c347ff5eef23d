import type { ScreenContext } from './session.ts'

export interface ScreenContextCapture {
  context: ScreenContext
  selectedTextAttempted: boolean
}
