import type {
  Display,
  WebContents as ElectronContents,
  BrowserWindow as ElectronWindow,
  Rectangle,
  RenderProcessGoneDetails,
} from 'electron'
import { app } from './app.ts'
import { keepClipboardIn, MemoryClipboard } from './clipboard.ts'
import { inProcessPage, ipcMain, type Speaker } from './ipc.ts'
import { recordedCalls } from './recorder.ts'
import { changeDisplays, screen } from './screen.ts'
import { makeDisplay, resetSurroundings, surroundings } from './state.ts'
import { nativeTheme, powerMonitor, pressHeldShortcut } from './system.ts'
import type { SentMessage, WebContents } from './web-contents.ts'
import { openWindows } from './window-list.ts'

/**
 * What a test does in the place of the person and the operating system. `surroundings` holds the
 * plain answers (dialogs, refused shortcuts, encryption, held page loads) and can be changed directly.
 */
export { surroundings }

/** Forgets calls, windows, listeners on the application and all that was steered. */
export function resetDesktop(): void {
  for (const window of openWindows) window.removeAllListeners()
  const keepAlive = () => {}
  app.on('window-all-closed', keepAlive)
  for (const window of [...openWindows]) window.destroy()
  for (const emitter of [app, ipcMain, nativeTheme, powerMonitor, screen]) emitter.removeAllListeners()
  ipcMain.removeAllHandlers()
  resetSurroundings()
  keepClipboardIn(new MemoryClipboard())
  recordedCalls.length = 0
}

/** The values of each call of that name, as in `callsOf('shell.openExternal')`, oldest first. */
export function callsOf(name: string, target?: unknown): unknown[][] {
  return recordedCalls
    .filter((call) => call.name === name && (!target || call.target === target))
    .map(({ values }) => values)
}

/** The names of all calls on a window, in order: what tests of stacking and focus look at. */
export function callNamesOn(target: unknown): string[] {
  return recordedCalls.filter((call) => call.target === target).map(({ name }) => name.slice(name.indexOf('.') + 1))
}

type Place = Partial<Rectangle> & Pick<Partial<Display>, 'id' | 'workArea' | 'scaleFactor' | 'nativeOrigin'>

/** The first is the primary one. Bounds count in device-independent pixels. */
export function setDisplays(...places: Place[]): void {
  changeDisplays(
    places.map(({ x = 0, y = 0, width = 1920, height = 1080, ...more }, index) =>
      makeDisplay({ x, y, width, height }, { id: index + 1, ...more }),
    ),
  )
}

export function moveCursor(x: number, y: number): void {
  surroundings.cursor = { x, y }
}

/** Answers false when the program doesn't hold the shortcut. */
export const pressShortcut = pressHeldShortcut

type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'on-battery' | 'on-ac' | 'shutdown'

export function announcePower(event: PowerEvent): void {
  powerMonitor.emit(event)
}

const contentsOf = (window: ElectronWindow) => window.webContents as ElectronContents & WebContents

export function crashPage(window: ElectronWindow, reason: RenderProcessGoneDetails['reason'] = 'crashed'): void {
  contentsOf(window).loseProcess(reason)
}

/** With `surroundings.isLoadingHeld` a page loads until this is called. */
export async function finishLoading(window: ElectronWindow): Promise<void> {
  await Promise.resolve()
  contentsOf(window).endHeldLoad()
  await new Promise((resolve) => setImmediate(resolve))
}

/** What the main process sent to a window's page. */
export function messagesTo(window: ElectronWindow): SentMessage[] {
  return contentsOf(window).sent
}

interface From {
  window?: ElectronWindow
  url?: string
}

const speakerOf = ({ window, url }: From): Speaker =>
  window ? contentsOf(window).speaker(url) : { ...inProcessPage, url: url ?? inProcessPage.url }

/** Makes a request as a page does, and answers what the page would get. */
export function request(channel: string, argument?: unknown, from: From = {}): Promise<any> {
  return ipcMain.answer(speakerOf(from), channel, [argument])
}

/** Sends a one-way message as a page does. */
export function tell(channel: string, payload?: unknown, from: From = {}): void {
  ipcMain.hear(speakerOf(from), channel, [payload])
}
