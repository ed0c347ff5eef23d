import { readFileSync } from 'node:fs'
import type { CreateFromBitmapOptions, CreateFromBufferOptions, Rectangle, ResizeOptions, Size } from 'electron'
import type { Conforms } from './conformity.ts'
import { cropPixels, decodePicture, encodeJpeg, encodePng, type Pixels, resizePixels, sizeOfPng } from './pixels.ts'

const NOTHING: Pixels = { width: 0, height: 0, data: Buffer.alloc(0) }

/** Decodes and encodes only when asked, because most pictures are handed on as they came. */
export class NativeImage {
  #png: Buffer | undefined
  #pixels: Pixels | undefined

  private constructor(png?: Buffer, pixels?: Pixels) {
    this.#png = png
    this.#pixels = pixels
  }

  static createEmpty(): Electron.NativeImage {
    return NativeImage.fromPixels(NOTHING)
  }

  static fromPixels(pixels: Pixels): Electron.NativeImage {
    return asElectron(new NativeImage(undefined, pixels))
  }

  static createFromBitmap(buffer: Buffer, { width, height }: CreateFromBitmapOptions): Electron.NativeImage {
    if (buffer.length !== width * height * 4) throw new Error('invalid buffer size')
    return NativeImage.fromPixels({ width, height, data: Buffer.from(buffer) })
  }

  static createFromBuffer(buffer: Buffer, { width, height }: CreateFromBufferOptions = {}): Electron.NativeImage {
    if (sizeOfPng(buffer)) return asElectron(new NativeImage(Buffer.from(buffer)))
    const pixels = decodePicture(buffer)
    if (pixels) return NativeImage.fromPixels(pixels)
    return width && height && buffer.length === width * height * 4
      ? NativeImage.createFromBitmap(buffer, { width, height })
      : NativeImage.createEmpty()
  }

  static createFromPath(path: string): Electron.NativeImage {
    try {
      return NativeImage.createFromBuffer(readFileSync(path))
    } catch {
      return NativeImage.createEmpty()
    }
  }

  get #decoded(): Pixels {
    this.#pixels ??= (this.#png && decodePicture(this.#png)) ?? NOTHING
    return this.#pixels
  }

  isEmpty(): boolean {
    const { width, height } = this.getSize()
    return width === 0 || height === 0
  }

  getSize(): Size {
    const { width, height } = this.#pixels ?? (this.#png && sizeOfPng(this.#png)) ?? NOTHING
    return { width, height }
  }

  getAspectRatio(): number {
    const { width, height } = this.getSize()
    return this.isEmpty() ? 1 : width / height
  }

  toPNG(): Buffer {
    if (this.isEmpty()) return Buffer.alloc(0)
    this.#png ??= encodePng(this.#decoded)
    return this.#png
  }

  toJPEG(quality: number): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : encodeJpeg(this.#decoded, quality)
  }

  toBitmap(): Buffer {
    return Buffer.from(this.#decoded.data)
  }

  resize({ width, height }: ResizeOptions): Electron.NativeImage {
    const size = this.getSize()
    const ratio = this.getAspectRatio()
    return NativeImage.fromPixels(
      resizePixels(this.#decoded, {
        width: Math.round(width ?? (height === undefined ? size.width : height * ratio)),
        height: Math.round(height ?? (width === undefined ? size.height : width / ratio)),
      }),
    )
  }

  crop(area: Rectangle): Electron.NativeImage {
    return NativeImage.fromPixels(cropPixels(this.#decoded, area))
  }
}

const asElectron = (image: Conforms<NativeImage, Electron.NativeImage>) => image as unknown as Electron.NativeImage
