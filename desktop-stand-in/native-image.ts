import { readFileSync } from 'node:fs'
import type { Rectangle, ResizeOptions, Size } from 'electron'
import type { Conforms } from './conformity.ts'

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47])

/** Keeps the encoded picture as it came; only its size is read. */
export class NativeImage {
  readonly #png: Buffer
  readonly #size: Size
  #isTemplate = false

  constructor(png: Buffer, size?: Size) {
    this.#png = png
    const isPng = png.length >= 24 && png.subarray(0, 4).equals(PNG_SIGNATURE)
    this.#size =
      size ?? (isPng ? { width: png.readUInt32BE(16), height: png.readUInt32BE(20) } : { width: 0, height: 0 })
  }

  static createEmpty(): Electron.NativeImage {
    return asElectron(new NativeImage(Buffer.alloc(0)))
  }

  static createFromBuffer(buffer: Buffer): Electron.NativeImage {
    return asElectron(new NativeImage(buffer))
  }

  static createFromDataURL(url: string): Electron.NativeImage {
    return asElectron(new NativeImage(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')))
  }

  static createFromPath(path: string): Electron.NativeImage {
    try {
      return asElectron(new NativeImage(readFileSync(path)))
    } catch {
      return NativeImage.createEmpty()
    }
  }

  isEmpty(): boolean {
    return this.#size.width === 0 || this.#size.height === 0
  }

  getSize(): Size {
    return { ...this.#size }
  }

  getAspectRatio(): number {
    return this.isEmpty() ? 1 : this.#size.width / this.#size.height
  }

  toPNG(): Buffer {
    return this.#png
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.#png.toString('base64')}`
  }

  resize({ width, height }: ResizeOptions): Electron.NativeImage {
    const ratio = this.getAspectRatio()
    const size = {
      width: Math.round(width ?? (height === undefined ? this.#size.width : height * ratio)),
      height: Math.round(height ?? (width === undefined ? this.#size.height : width / ratio)),
    }
    return asElectron(new NativeImage(this.#png, size))
  }

  crop({ width, height }: Rectangle): Electron.NativeImage {
    return asElectron(new NativeImage(this.#png, { width, height }))
  }

  setTemplateImage(isTemplate: boolean): void {
    this.#isTemplate = isTemplate
  }

  isTemplateImage(): boolean {
    return this.#isTemplate
  }
}

const asElectron = (image: Conforms<NativeImage, Electron.NativeImage>) => image as unknown as Electron.NativeImage
