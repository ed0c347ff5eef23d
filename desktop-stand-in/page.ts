import type { BrowserWindowConstructorOptions, Rectangle } from 'electron'

/** A window's visible body. Windows without one only remember what was asked of them. */
export interface Page {
  load(url: string): Promise<void>
  reload(): Promise<void>
  send(channel: string, values: unknown[]): void
  run(code: string): Promise<unknown>
  insertStyle(css: string): Promise<void>
  print(options: Electron.PrintToPDFOptions): Promise<Buffer>
  show(isActivated: boolean): void
  hide(): void
  focus(): void
  minimize(): void
  setBounds(bounds: Rectangle): void
  raise(): void
  keepOnTop(isOnTop: boolean): void
  letMouseThrough(isThrough: boolean): void
  moveMouse(x: number, y: number): void
  close(): void
}

/** The window as its page knows it. */
export interface PageOwner {
  readonly webContents: Electron.WebContents
  isVisible(): boolean
  isMaximized(): boolean
  isAlwaysOnTop(): boolean
  isDestroyed(): boolean
  getBounds(): Rectangle
  setPosition(x: number, y: number): void
  noteBounds(bounds: Rectangle): void
  gainFocus(): void
  close(): void
}

type PageMaker = (window: PageOwner, options: BrowserWindowConstructorOptions) => Page

let maker: PageMaker | undefined

export function makePagesWith(next: PageMaker): void {
  maker = next
}

export const makePage: PageMaker = (window, options) => {
  if (!maker) throw new Error('This run has no pages')
  return maker(window, options)
}

export const hasPages = () => maker !== undefined
