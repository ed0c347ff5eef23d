/** Answers `import … from 'electron'` in unit tests. Importing this starts nothing. */
import { app } from './app.ts'
import { BrowserWindow } from './browser-window.ts'
import { ClipboardItem, clipboard } from './clipboard.ts'
import { desktopCapturer } from './desktop-capturer.ts'
import { contextBridge, ipcMain, ipcRenderer, webUtils } from './ipc.ts'
import { NativeImage as nativeImage } from './native-image.ts'
import { autoUpdater, net } from './net.ts'
import { safeStorage } from './safe-storage.ts'
import { screen } from './screen.ts'
import { session } from './session.ts'
import { dialog, globalShortcut, nativeTheme, powerMonitor, shell, systemPreferences } from './system.ts'
import { Menu, Notification, Tray } from './tray-and-menu.ts'

export {
  app,
  autoUpdater,
  BrowserWindow,
  ClipboardItem,
  clipboard,
  contextBridge,
  desktopCapturer,
  dialog,
  globalShortcut,
  ipcMain,
  ipcRenderer,
  Menu,
  Notification,
  nativeImage,
  nativeTheme,
  net,
  powerMonitor,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
  webUtils,
}
