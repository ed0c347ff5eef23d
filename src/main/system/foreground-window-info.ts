import type { ScreenRectangle } from '../../shared/typing/typed-context.ts'

export interface ForegroundWindowInfo {
  hwnd: number
  title: string
  processId: number
  /** The file name of the program, "Code.exe"; empty when its path can't be read. */
  appName: string
  appPath: string | null
  bounds: ScreenRectangle | null
}
