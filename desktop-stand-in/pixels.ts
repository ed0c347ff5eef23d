import { createRequire } from 'node:module'
import { crc32, deflateSync } from 'node:zlib'
import type { Rectangle, Size } from 'electron'

/** Rows from the top, four bytes a pixel: blue, green, red, alpha. */
export interface Pixels extends Size {
  data: Buffer
}

// Few runs ever decode a picture, and none should wait for that at its start.
const require = createRequire(import.meta.url)
const png = () => require('pngjs') as typeof import('pngjs')
const jpeg = () => require('jpeg-js') as typeof import('jpeg-js')

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const isPng = (file: Buffer) => file.length > 24 && file.subarray(0, 8).equals(PNG_SIGNATURE)
const isJpeg = (file: Buffer) => file.length > 4 && file.readUInt16BE(0) === 0xffd8

/** Answers nothing for a file that is no picture, or a damaged one. */
export function decodePicture(file: Buffer): Pixels | undefined {
  try {
    if (isPng(file)) return withRedAndBlueSwapped(png().PNG.sync.read(file))
    if (isJpeg(file)) return withRedAndBlueSwapped(jpeg().decode(file, { useTArray: true }))
  } catch {}
  return undefined
}

/** Reads it from the head where that is quick. */
export function sizeOfPng(file: Buffer): Size | undefined {
  return isPng(file) ? { width: file.readUInt32BE(16), height: file.readUInt32BE(20) } : undefined
}

function withRedAndBlueSwapped({ width, height, data }: Size & { data: Uint8Array }): Pixels {
  const swapped = Buffer.from(data)
  for (let at = 0; at < swapped.length; at += 4) {
    swapped[at] = data[at + 2] ?? 0
    swapped[at + 2] = data[at] ?? 0
  }
  return { width, height, data: swapped }
}

function chunk(type: string, body: Buffer): Buffer {
  const typed = Buffer.concat([Buffer.from(type), body])
  const framed = Buffer.alloc(typed.length + 8)
  framed.writeUInt32BE(body.length, 0)
  typed.copy(framed, 4)
  framed.writeUInt32BE(crc32(typed), typed.length + 4)
  return framed
}

/** Screens are large and wanted at once, so that speed goes before size: opaque pixels lose their alpha. */
export function encodePng({ width, height, data }: Pixels): Buffer {
  let isOpaque = true
  for (let at = 3; at < data.length && isOpaque; at += 4) isOpaque = data[at] === 255
  const depth = isOpaque ? 3 : 4
  const rows = Buffer.alloc((width * depth + 1) * height)
  let to = 0
  let from = 0
  for (let y = 0; y < height; y++) {
    rows[to++] = 0
    for (let x = 0; x < width; x++, from += 4) {
      rows[to++] = data[from + 2] as number
      rows[to++] = data[from + 1] as number
      rows[to++] = data[from] as number
      if (!isOpaque) rows[to++] = data[from + 3] as number
    }
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  head[8] = 8
  head[9] = isOpaque ? 2 : 6
  const body = deflateSync(rows, { level: 1 })
  return Buffer.concat([PNG_SIGNATURE, chunk('IHDR', head), chunk('IDAT', body), chunk('IEND', Buffer.alloc(0))])
}

export function encodeJpeg(pixels: Pixels, quality: number): Buffer {
  return Buffer.from(jpeg().encode(withRedAndBlueSwapped(pixels), quality).data)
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

/** Each new pixel is the mean of those that it covers. */
export function resizePixels(pixels: Pixels, { width, height }: Size): Pixels {
  if (width === pixels.width && height === pixels.height) return pixels
  const data = Buffer.alloc(width * height * 4)
  const reach = (at: number, count: number, from: number): [number, number] => {
    const start = Math.floor((at * from) / count)
    return [start, Math.max(start + 1, Math.floor(((at + 1) * from) / count))]
  }
  const columns = Array.from({ length: width }, (_, x) => reach(x, width, pixels.width))
  let to = 0
  for (let y = 0; y < height; y++) {
    const [top, bottom] = reach(y, height, pixels.height)
    for (const [left, right] of columns) {
      let blue = 0
      let green = 0
      let red = 0
      let alpha = 0
      for (let row = top; row < bottom; row++) {
        for (let at = (row * pixels.width + left) * 4, end = at + (right - left) * 4; at < end; at += 4) {
          blue += pixels.data[at] as number
          green += pixels.data[at + 1] as number
          red += pixels.data[at + 2] as number
          alpha += pixels.data[at + 3] as number
        }
      }
      const count = (bottom - top) * (right - left)
      data[to++] = blue / count
      data[to++] = green / count
      data[to++] = red / count
      data[to++] = alpha / count
    }
  }
  return { width, height, data }
}
