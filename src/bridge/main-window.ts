import { contextBridge } from 'electron'
import { createDesktopApi } from '../shared/ipc/bridge.ts'
import { transport } from './transport.ts'

contextBridge.exposeInMainWorld('desktopApi', createDesktopApi(transport))
