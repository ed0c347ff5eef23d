import { EventEmitter } from 'node:events'
import type { NotificationConstructorOptions } from 'electron'
import type { Conforms } from './conformity.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

/** Nothing shows one here. */
export const Menu = {
  buildFromTemplate: () => ({}) as Electron.Menu,
  setApplicationMenu() {},
}

export class Tray extends EventEmitter {
  constructor() {
    super()
    if (!surroundings.hasTray) throw new Error('Chromium shows no tray icons')
  }

  setToolTip(): void {}

  setContextMenu(): void {}

  destroy(): void {}
}

export class Notification extends EventEmitter {
  title: string
  body: string

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    this.title = options.title ?? ''
    this.body = options.body ?? ''
  }

  static isSupported(): boolean {
    return true
  }

  show(): void {
    record('Notification.show', [{ title: this.title, body: this.body }], this)
    this.emit('show', {})
  }

  close(): void {
    this.emit('close', {})
  }
}

export type Checked = [
  Conforms<typeof Menu, typeof Electron.Menu>,
  Conforms<Tray, Electron.Tray>,
  Conforms<Notification, Electron.Notification>,
]
