import { BrowserWindow } from 'electron'

/** In inches. */
const MARGIN = 0.4

export async function printToPdf(html: string): Promise<Buffer> {
  const window = new BrowserWindow({
    width: 800,
    height: 600,
    show: false,
    webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
  })
  try {
    // An address holds two million characters; escaped one by one, Korean text would take more than twice the room.
    await window.loadURL(`data:text/html;charset=utf-8;base64,${Buffer.from(html).toString('base64')}`)
    return await window.webContents.printToPDF({
      printBackground: true,
      pageSize: 'A4',
      margins: { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN },
    })
  } finally {
    window.destroy()
  }
}
