import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import { printPage } from '../../windows/print-page.ts'

/** In inches. */
const MARGIN = 0.4

export async function printToPdf(html: string): Promise<Buffer> {
  // Not a data address: that holds two million characters, and a long document more.
  const folder = await mkdtemp(join(app.getPath('temp'), 'vyra-print-'))
  try {
    const page = join(folder, 'page.html')
    await writeFile(page, html)
    return await printPage(page, {
      pageSize: 'A4',
      margins: { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN },
    })
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
