import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'

/** In inches. */
const MARGIN = 0.4

export async function printToPdf(html: string): Promise<Buffer> {
  // Not a data address: that holds two million characters, and a long document more.
  const folder = await mkdtemp(join(app.getPath('temp'), 'vyra-print-'))
  const window = new BrowserWindow({
    width: 800,
    height: 600,
    show: false,
    webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
  })
  try {
    const page = join(folder, 'page.html')
    await writeFile(page, html)
    await window.loadFile(page)
    return await window.webContents.printToPDF({
      printBackground: true,
      pageSize: 'A4',
      margins: { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN },
    })
  } finally {
    window.destroy()
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
