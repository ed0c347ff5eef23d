import { contextBridge } from 'electron'
import { transport } from './transport.ts'

contextBridge.exposeInMainWorld('popupAPI', { send: transport.send, on: transport.subscribe })
