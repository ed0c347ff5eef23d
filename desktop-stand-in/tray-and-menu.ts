import { EventEmitter } from 'node:events'
import type { MenuItemConstructorOptions, NotificationConstructorOptions } from 'electron'
import type { Conforms } from './conformity.ts'
import { handTo } from './desktop-programs.ts'
import { hasPages } from './page.ts'
import { record } from './recorder.ts'
import { surroundings } from './state.ts'

export class MenuItem {
  readonly submenu?: Electron.Menu
  click: (...values: any[]) => void
  label: string
  enabled: boolean
  visible: boolean
  checked: boolean

  constructor(options: MenuItemConstructorOptions) {
    const { submenu, click } = options
    Object.assign(this, options)
    this.label = options.label ?? ''
    this.enabled = options.enabled ?? true
    this.visible = options.visible ?? true
    this.checked = options.checked ?? false
    this.click = (...values) => click?.(...(values as Parameters<typeof click>))
    if (submenu) this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as Electron.Menu)
  }
}

export class Menu extends EventEmitter {
  items: Electron.MenuItem[] = []

  static buildFromTemplate(template: (MenuItemConstructorOptions | Electron.MenuItem)[]): Electron.Menu {
    const menu = new Menu()
    for (const options of template) {
      menu.append(new MenuItem(options as MenuItemConstructorOptions) as unknown as Electron.MenuItem)
    }
    return menu as unknown as Electron.Menu
  }

  static setApplicationMenu(menu: Electron.Menu | null): void {
    record('Menu.setApplicationMenu', [menu])
  }

  append(item: Electron.MenuItem): void {
    this.items.push(item)
  }

  popup(options?: Electron.PopupOptions): void {
    record('Menu.popup', [options], this)
  }
}

export class Tray extends EventEmitter {
  #isDestroyed = false

  constructor(image: Electron.NativeImage | string) {
    super()
    if (!surroundings.hasTray) throw new Error('Chromium shows no tray icons')
    record('Tray', [image], this)
  }

  setToolTip(text: string): void {
    record('Tray.setToolTip', [text], this)
  }

  setContextMenu(menu: Electron.Menu | null): void {
    record('Tray.setContextMenu', [menu], this)
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  destroy(): void {
    record('Tray.destroy', [], this)
    this.#isDestroyed = true
  }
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
    if (hasPages()) void handTo('notify-send', '--', this.title, this.body)
    this.emit('show', {})
  }

  close(): void {
    record('Notification.close', [], this)
    this.emit('close', {})
  }
}

export type Checked = [
  Conforms<MenuItem, Electron.MenuItem>,
  Conforms<Menu, Electron.Menu>,
  Conforms<Tray, Electron.Tray>,
  Conforms<Notification, Electron.Notification>,
]
