import { type IpcRendererEvent, ipcRenderer, webUtils } from 'electron'
import type { BridgeTransport } from '../shared/ipc/bridge.ts'

export const transport: BridgeTransport = {
  platform: process.platform,
  request: (channel, argument) => ipcRenderer.invoke(channel, argument),
  send: (channel, ...values) => ipcRenderer.send(channel, ...values),
  subscribe(channel, listener) {
    const withoutEvent = (_event: IpcRendererEvent, ...values: unknown[]) => listener(...values)
    ipcRenderer.on(channel, withoutEvent)
    return () => {
      // An answer would cross to the page, and this one is the channel mechanism itself.
      ipcRenderer.removeListener(channel, withoutEvent)
    }
  },
  pathForFile: (file) => {
    try {
      return webUtils.getPathForFile(file as Parameters<typeof webUtils.getPathForFile>[0])
    } catch {
      return ''
    }
  },
}
