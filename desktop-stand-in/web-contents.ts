import { EventEmitter } from 'node:events'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { HandlerDetails, WindowOpenHandlerResponse } from 'electron'
import type { Conforms } from './conformity.ts'
import { inProcessPage, ipcRenderer } from './ipc.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

let lastId = 0

export interface SentMessage {
  channel: string
  values: unknown[]
}

export class WebContents extends EventEmitter {
  readonly id = ++lastId
  readonly sent: SentMessage[] = []
  openHandler: ((details: HandlerDetails) => WindowOpenHandlerResponse) | undefined
  #url = ''
  #isDestroyed = false
  #isCrashed = false
  #isLoading = false
  #endHeldLoad: (() => void) | undefined

  asElectron(): Electron.WebContents {
    return this as unknown as Electron.WebContents
  }

  sendInputEvent(_event: Electron.MouseInputEvent): void {}

  loadFile(path: string): Promise<void> {
    return this.loadURL(pathToFileURL(resolve(path)).href)
  }

  loadURL(url: string): Promise<void> {
    this.#url = url
    return this.#load()
  }

  reload(): void {
    void this.#load()
  }

  async #load(): Promise<void> {
    // A caller subscribes after it has asked for the page, so that no notice may come at once.
    await Promise.resolve()
    if (this.#isDestroyed) return
    this.#isLoading = true
    this.#isCrashed = false
    this.emit('did-start-loading')
    // This process has no part in the way to the page.
    this.emit('did-navigate', {}, this.#url)
    await this.#loadWithoutPage()
    this.#isLoading = false
    if (this.#isDestroyed) return
    this.emit('did-finish-load')
  }

  async #loadWithoutPage(): Promise<void> {
    if (!surroundings.isLoadingHeld) return
    await new Promise<void>((resolve) => {
      this.#endHeldLoad = resolve
    })
  }

  /** Ends a load that steering holds back. */
  endHeldLoad(): void {
    this.#endHeldLoad?.()
    this.#endHeldLoad = undefined
  }

  send(channel: string, ...values: any[]): void {
    if (this.#isDestroyed) throw new Error('Object has been destroyed')
    const copies = structuredClone(values)
    this.sent.push({ channel, values: copies })
    ipcRenderer.emit(channel, {}, ...copies)
  }

  async executeJavaScript(code: string): Promise<any> {
    record('WebContents.executeJavaScript', [code], this)
  }

  async insertCSS(css: string): Promise<string> {
    record('WebContents.insertCSS', [css], this)
    return ''
  }

  async printToPDF(): Promise<Buffer> {
    return Buffer.from('%PDF-1.4\n%%EOF\n')
  }

  setWindowOpenHandler(handler: (details: HandlerDetails) => WindowOpenHandlerResponse): void {
    this.openHandler = handler
  }

  getURL(): string {
    return this.#url
  }

  isLoading(): boolean {
    return this.#isLoading
  }

  isCrashed(): boolean {
    return this.#isCrashed
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  invalidate(): void {}

  /** The page's process ended by itself. */
  loseProcess(reason: Electron.RenderProcessGoneDetails['reason']): void {
    this.#isCrashed = true
    this.emit('render-process-gone', {}, { reason, exitCode: 1 })
  }

  destroy(): void {
    if (this.#isDestroyed) return
    this.#isDestroyed = true
    this.emit('destroyed')
  }

  /** Whom the main process sees when this window's page speaks. */
  speaker(url = this.#url || inProcessPage.url) {
    return { sender: this.asElectron(), url }
  }
}

export type Checked = Conforms<WebContents, Electron.WebContents>
