import type { Rectangle } from 'electron'

/** A window's visible body. Windows without one only remember what was asked of them. */
export interface Page {
  load(url: string): Promise<void>
  reload(): Promise<void>
  send(channel: string, values: unknown[]): void
  run(code: string): Promise<unknown>
  insertStyle(css: string, key: string): Promise<void>
  removeStyle(key: string): Promise<void>
  print(options: Electron.PrintToPDFOptions): Promise<Buffer>
  picture(area?: Rectangle): Promise<Buffer>
  show(isActivated: boolean): void
  hide(): void
  focus(): void
  minimize(): void
  setBounds(bounds: Rectangle): void
  raise(): void
  keepOnTop(isOnTop: boolean): void
  /** With forwarding the page still hears the mouse move, so that it can take it back. */
  letMouseThrough(isThrough: boolean, isForwarding: boolean): void
  close(): void
}
