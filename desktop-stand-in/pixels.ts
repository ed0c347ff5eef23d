import { crc32, deflateSync } from 'node:zlib'
import type { Rectangle, Size } from 'electron'

/** Rows from the top, four bytes a pixel: blue, green, red, alpha. */
export interface Pixels extends Size {
  data: Buffer
}

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

function chunk(type: string, body: Buffer): Buffer {
  const typed = Buffer.concat([Buffer.from(type), body])
  const framed = Buffer.alloc(typed.length + 8)
  framed.writeUInt32BE(body.length, 0)
  typed.copy(framed, 4)
  framed.writeUInt32BE(crc32(typed), typed.length + 4)
  return framed
}

/** For pictures of a screen: nothing shines through, they are large, and wanted at once. */
export function encodePng({ width, height, data }: Pixels): Buffer {
  const rows = Buffer.alloc((width * 3 + 1) * height)
  let to = 0
  let from = 0
  for (let y = 0; y < height; y++) {
    rows[to++] = 0
    for (let x = 0; x < width; x++, from += 4) {
      rows[to++] = data[from + 2] as number
      rows[to++] = data[from + 1] as number
      rows[to++] = data[from] as number
    }
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  head[8] = 8
  head[9] = 2
  const body = deflateSync(rows, { level: 1 })
  return Buffer.concat([PNG_SIGNATURE, chunk('IHDR', head), chunk('IDAT', body), chunk('IEND', Buffer.alloc(0))])
}

export function cropPixels({ width, height, data }: Pixels, area: Rectangle): Pixels {
  const left = Math.max(0, Math.min(width, area.x))
  const top = Math.max(0, Math.min(height, area.y))
  const right = Math.max(left, Math.min(width, area.x + area.width))
  const bottom = Math.max(top, Math.min(height, area.y + area.height))
  const rows: Buffer[] = []
  for (let y = top; y < bottom; y++) rows.push(data.subarray((y * width + left) * 4, (y * width + right) * 4))
  return { width: right - left, height: bottom - top, data: Buffer.concat(rows) }
}
