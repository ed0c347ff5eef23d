import { type Display, desktopCapturer, type NativeImage, nativeImage, screen } from 'electron'
import type { ScreenOcrShot } from './screen-ocr-ports.ts'
import { captureScreenRegion } from './win32-screen-capture.ts'

/** The whole display under the mouse, in its own pixels. */
export async function captureDisplayAtCursor(): Promise<ScreenOcrShot> {
  const display = screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
  const image = captureWithGdi(display) ?? (await captureWithShellCapturer(display))
  return {
    ...image.getSize(),
    png: image.toPNG(),
    scaleFactor: display.scaleFactor,
    displayBounds: { ...display.bounds },
    crop: (rect) => image.crop(rect).toPNG(),
  }
}

/** Reads that one monitor only, which takes a fraction of what the shell's capture does. */
function captureWithGdi(display: Display): NativeImage | null {
  if (process.platform !== 'win32') return null
  const region = captureScreenRegion(screen.dipToScreenRect(null, display.bounds))
  if (!region) return null
  const { bgra, width, height } = region
  const image = nativeImage.createFromBitmap(bgra, { width, height })
  return image.isEmpty() ? null : image
}

async function captureWithShellCapturer({ id, size, scaleFactor }: Display): Promise<NativeImage> {
  const sources = await desktopCapturer.getSources({
    types: ['screen'],
    thumbnailSize: {
      width: Math.round(size.width * scaleFactor),
      height: Math.round(size.height * scaleFactor),
    },
  })
  const source =
    sources.find(({ display_id }) => display_id === String(id)) ?? (sources.length === 1 ? sources[0] : undefined)
  if (!source || source.thumbnail.isEmpty()) {
    throw new Error(`no capture source for display ${id} (${sources.length} source(s))`)
  }
  return source.thumbnail
}
