import { EventEmitter } from 'node:events'
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron'
import { app } from './app.ts'
import type { Conforms } from './conformity.ts'
import { isHeld } from './event.ts'
import { record } from './recorder.ts'
import { screen } from './screen.ts'
import { WebContents } from './web-contents.ts'
import { openWindows } from './window-list.ts'

let lastId = 0
let focused: BrowserWindow | null = null

/** As Electron does, which takes -0 for one as well. */
function refuseFractions(bounds: Partial<Rectangle>): void {
  for (const length of Object.values(bounds)) {
    if (!Number.isInteger(length) || Object.is(length, -0)) throw new TypeError('Error processing argument at index 0')
  }
}

export class BrowserWindow extends EventEmitter {
  readonly id = ++lastId
  readonly options: BrowserWindowConstructorOptions
  readonly #contents = new WebContents()
  #bounds: Rectangle
  #normalBounds: Rectangle
  #isVisible = false
  #isMinimized = false
  #isMaximized = false
  #isAlwaysOnTop: boolean
  #isFocusable: boolean
  #isDestroyed = false

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    this.options = options
    const { width = 800, height = 600, x, y } = options
    const { workArea } = screen.getPrimaryDisplay()
    this.#bounds = {
      x: x ?? Math.round(workArea.x + (workArea.width - width) / 2),
      y: y ?? Math.round(workArea.y + (workArea.height - height) / 2),
      width,
      height,
    }
    this.#normalBounds = this.#bounds
    this.#isAlwaysOnTop = options.alwaysOnTop ?? false
    this.#isFocusable = options.focusable ?? true
    record('BrowserWindow', [options], this)
    openWindows.add(this)
    this.#contents.once('did-finish-load', () => this.emit('ready-to-show'))
    this.#contents.on('render-process-gone', (_event, details) =>
      app.emit('render-process-gone', {}, this.#contents, details),
    )
    app.emit('browser-window-created', {}, this)
    if (options.show !== false) this.show()
  }

  static getAllWindows(): Electron.BrowserWindow[] {
    return [...openWindows].map((window) => window.asElectron())
  }

  static getFocusedWindow(): Electron.BrowserWindow | null {
    return focused?.asElectron() ?? null
  }

  static fromWebContents(contents: Electron.WebContents): Electron.BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null
  }

  asElectron(): Electron.BrowserWindow {
    return this as unknown as Electron.BrowserWindow
  }

  get webContents(): Electron.WebContents {
    return this.#contents.asElectron()
  }

  loadFile(path: string): Promise<void> {
    return this.#contents.loadFile(path)
  }

  loadURL(url: string): Promise<void> {
    return this.#contents.loadURL(url)
  }

  show(): void {
    this.#ask('show')
    this.#appear()
    this.#takeFocus()
  }

  showInactive(): void {
    this.#ask('showInactive')
    this.#appear()
  }

  #appear(): void {
    if (this.#isVisible) return
    this.#isVisible = true
    this.emit('show')
  }

  hide(): void {
    this.#ask('hide')
    if (!this.#isVisible) return
    this.#isVisible = false
    this.#loseFocus()
    this.emit('hide')
  }

  focus(): void {
    this.#ask('focus')
    if (!this.#isFocusable) return
    this.#takeFocus()
  }

  blur(): void {
    this.#ask('blur')
    this.#loseFocus()
  }

  #takeFocus(): void {
    if (!this.#isFocusable || !this.#isVisible || focused === this) return
    focused = this
    this.emit('focus', {})
  }

  #loseFocus(): void {
    if (focused === this) focused = null
  }

  minimize(): void {
    this.#ask('minimize')
    if (this.#isMinimized) return
    this.#isMinimized = true
    this.#loseFocus()
    this.emit('minimize')
  }

  restore(): void {
    this.#ask('restore')
    if (!this.#isMinimized) {
      if (this.isMaximized()) this.#setMaximized(false)
      return
    }
    this.#isMinimized = false
    this.emit('restore')
  }

  maximize(): void {
    this.#ask('maximize')
    this.#setMaximized(true)
  }

  unmaximize(): void {
    this.#ask('unmaximize')
    this.#setMaximized(false)
  }

  #setMaximized(isMaximized: boolean): void {
    if (this.#isMaximized === isMaximized) return
    if (isMaximized) this.#normalBounds = this.#bounds
    this.#isMaximized = isMaximized
    this.#place(isMaximized ? screen.getDisplayMatching(this.#bounds).workArea : this.#normalBounds)
    this.emit(isMaximized ? 'maximize' : 'unmaximize')
  }

  close(): void {
    if (this.#isDestroyed || isHeld(this, 'close')) return
    this.destroy()
  }

  destroy(): void {
    if (this.#isDestroyed) return
    this.#loseFocus()
    this.#isDestroyed = true
    openWindows.delete(this)
    this.#contents.destroy()
    this.emit('closed')
    if (openWindows.size === 0 && !app.emit('window-all-closed')) app.quit()
  }

  getBounds(): Rectangle {
    return { ...this.#bounds }
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.#ask('setBounds', bounds)
    refuseFractions(bounds)
    this.#place({ ...this.#bounds, ...bounds })
  }

  #place(bounds: Rectangle): void {
    const before = this.#bounds
    this.#bounds = bounds
    if (before.x !== bounds.x || before.y !== bounds.y) this.emit('move')
    if (before.width !== bounds.width || before.height !== bounds.height) this.emit('resize')
  }

  getNormalBounds(): Rectangle {
    return { ...(this.#isMaximized ? this.#normalBounds : this.#bounds) }
  }

  getPosition(): number[] {
    return [this.#bounds.x, this.#bounds.y]
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y })
  }

  center(): void {
    const { workArea } = screen.getDisplayMatching(this.#bounds)
    const { width, height } = this.#bounds
    this.setBounds({
      x: Math.round(workArea.x + (workArea.width - width) / 2),
      y: Math.round(workArea.y + (workArea.height - height) / 2),
    })
  }

  /** On Linux Electron has one level for all. */
  setAlwaysOnTop(isOnTop: boolean, level?: Parameters<Electron.BrowserWindow['setAlwaysOnTop']>[1]): void {
    this.#ask('setAlwaysOnTop', ...(level === undefined ? [isOnTop] : [isOnTop, level]))
    this.#isAlwaysOnTop = isOnTop
  }

  isAlwaysOnTop(): boolean {
    return this.#isAlwaysOnTop
  }

  moveTop(): void {
    this.#ask('moveTop')
  }

  flashFrame(isFlashing: boolean): void {
    this.#ask('flashFrame', isFlashing)
  }

  setIgnoreMouseEvents(isIgnoring: boolean, options?: Electron.IgnoreMouseEventsOptions): void {
    this.#ask('setIgnoreMouseEvents', ...(options === undefined ? [isIgnoring] : [isIgnoring, options]))
  }

  setSkipTaskbar(isSkipped: boolean): void {
    this.#ask('setSkipTaskbar', isSkipped)
  }

  removeMenu(): void {
    this.#ask('removeMenu')
  }

  setBackgroundColor(colour: string): void {
    this.#ask('setBackgroundColor', colour)
  }

  getNativeWindowHandle(): Buffer {
    return Buffer.alloc(8)
  }

  /** Its windows get every press. */
  hookWindowMessage(): void {}

  setVisibleOnAllWorkspaces(isVisible: boolean, options?: Electron.VisibleOnAllWorkspacesOptions): void {
    this.#ask('setVisibleOnAllWorkspaces', isVisible, options)
  }

  isVisible(): boolean {
    return this.#isVisible && !this.#isMinimized
  }

  isMinimized(): boolean {
    return this.#isMinimized
  }

  isMaximized(): boolean {
    return this.#isMaximized
  }

  isFullScreen(): boolean {
    return false
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  /** Electron refuses every call on a window that is gone, so the stand-in does too. */
  #ask(name: string, ...values: unknown[]): void {
    if (this.#isDestroyed) throw new TypeError('Object has been destroyed')
    record(`BrowserWindow.${name}`, values, this)
  }
}

export type Checked = Conforms<BrowserWindow, Electron.BrowserWindow>
