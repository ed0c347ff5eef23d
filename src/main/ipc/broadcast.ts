import { BrowserWindow } from 'electron'
import type { BroadcastName, Channels, PayloadOf, Values } from '../../shared/ipc/contract.ts'
import { getMainWindow } from './main-window-reference.ts'

type HeardBy<Receiver> = {
  [Name in BroadcastName]: Channels[Name] extends { to: Receiver } ? Name : never
}[BroadcastName]

export function canSendToWindow(window: BrowserWindow | null | undefined): window is BrowserWindow {
  return Boolean(window && !window.isDestroyed() && window.webContents && !window.webContents.isDestroyed())
}

/** Tells the main window's page; dropped while there is none, because pages load their state when they open. */
export function safeSendToRenderer<Name extends HeardBy<'main' | 'main-and-popup' | 'all'>>(
  channel: Name,
  ...payload: Values<PayloadOf<Name>>
): void {
  const window = getMainWindow()
  if (canSendToWindow(window)) window.webContents.send(channel, ...payload)
}

export function broadcastToAllWindows<Name extends HeardBy<'all'>>(
  channel: Name,
  ...payload: Values<PayloadOf<Name>>
): void {
  for (const window of BrowserWindow.getAllWindows()) {
    if (canSendToWindow(window)) window.webContents.send(channel, ...payload)
  }
}
