import type { CreateFromBitmapOptions, Rectangle, Size } from 'electron'
import type { Conforms } from './conformity.ts'
import { cropPixels, encodePng, type Pixels } from './pixels.ts'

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
    return encodePng(this.#pixels)
  }

  toBitmap(): Buffer {
    return this.#pixels.data
  }

  crop(area: Rectangle): Electron.NativeImage {
    return NativeImage.fromPixels(cropPixels(this.#pixels, area))
  }
}

const asElectron = (image: Conforms<NativeImage, Electron.NativeImage>) => image as unknown as Electron.NativeImage
