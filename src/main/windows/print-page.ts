import { BrowserWindow, type PrintToPDFOptions } from 'electron'

/** Makes a PDF of a local page, which runs no scripts and leads nowhere. */
export async function printPage(path: string, options: PrintToPDFOptions): Promise<Buffer> {
  const window = new BrowserWindow({
    show: false,
    width: 800,
    height: 600,
    webPreferences: { javascript: false, sandbox: true, contextIsolation: true, nodeIntegration: false },
  })
  try {
    window.webContents.on('will-navigate', (event) => event.preventDefault())
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
    await window.loadFile(path)
    return await window.webContents.printToPDF({ printBackground: true, ...options })
  } finally {
    if (!window.isDestroyed()) window.destroy()
  }
}
