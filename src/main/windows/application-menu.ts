import type { Menu, MenuItemConstructorOptions } from 'electron'

/** macOS shows a menu whatever the program does, and its edit menu carries the copy and paste keys. */
function buildApplicationMenuTemplate(platform: NodeJS.Platform): MenuItemConstructorOptions[] | null {
  return platform === 'darwin' ? [{ role: 'appMenu' }, { role: 'editMenu' }, { role: 'windowMenu' }] : null
}

export function installApplicationMenu(menu: typeof Menu, platform: NodeJS.Platform): void {
  const template = buildApplicationMenuTemplate(platform)
  menu.setApplicationMenu(template && menu.buildFromTemplate(template))
}
