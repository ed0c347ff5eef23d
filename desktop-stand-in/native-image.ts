import type { CreateFromBitmapOptions, Rectangle, Size } from 'electron'
import { PNG } from 'pngjs'
import type { Conforms } from './conformity.ts'

/** Rows from the top, four bytes a pixel: blue, green, red, alpha. */
export interface Pixels extends Size {
  data: Buffer
}

export class NativeImage {
  readonly #pixels: Pixels

  private constructor(pixels: Pixels) {
    this.#pixels = pixels
  }

  static createEmpty(): Electron.NativeImage {
    return NativeImage.fromPixels({ width: 0, height: 0, data: Buffer.alloc(0) })
  }

  static fromPixels(pixels: Pixels): Electron.NativeImage {
    return asElectron(new NativeImage(pixels))
  }

  static createFromBitmap(data: Buffer, { width, height }: CreateFromBitmapOptions): Electron.NativeImage {
    return NativeImage.fromPixels({ width, height, data })
  }

  /** Only for the tray, which shows nothing. */
  static createFromPath(): Electron.NativeImage {
    return NativeImage.createEmpty()
  }

  isEmpty(): boolean {
    return this.#pixels.data.length === 0
  }

  getSize(): Size {
    const { width, height } = this.#pixels
    return { width, height }
  }

  toPNG(): Buffer {
    const { width, height, data } = this.#pixels
    const image = new PNG({ width, height })
    for (let at = 0; at < data.length; at += 4) {
      const [blue = 0, green = 0, red = 0, alpha = 0] = data.subarray(at, at + 4)
      image.data.set([red, green, blue, alpha], at)
    }
    return PNG.sync.write(image)
  }

  crop(area: Rectangle): Electron.NativeImage {
    const { width, height, data } = this.#pixels
    const [left, right] = [area.x, area.x + area.width].map((x) => Math.min(Math.max(x, 0), width)) as [number, number]
    const [top, bottom] = [area.y, area.y + area.height].map((y) => Math.min(Math.max(y, 0), height)) as [
      number,
      number,
    ]
    const rows = Array.from({ length: bottom - top }, (_, row) =>
      data.subarray(((top + row) * width + left) * 4, ((top + row) * width + right) * 4),
    )
    return NativeImage.fromPixels({ width: right - left, height: bottom - top, data: Buffer.concat(rows) })
  }
}

const asElectron = (image: Conforms<NativeImage, Electron.NativeImage>) => image as unknown as Electron.NativeImage
