import type { Display } from 'electron'
import type { Conforms } from './conformity.ts'
import { NativeImage } from './native-image.ts'
import { physicalBounds } from './screen.ts'
import { surroundings } from './state.ts'

function pictureOf(display: Display): Electron.NativeImage {
  const pixels = surroundings.captureArea?.(physicalBounds(display))
  return pixels ? NativeImage.fromPixels(pixels) : NativeImage.createEmpty()
}

/** Knows screens and no single windows. */
export const desktopCapturer = {
  async getSources(options: Electron.SourcesOptions): Promise<Electron.DesktopCapturerSource[]> {
    if (!options.types.includes('screen')) return []
    const { displays } = surroundings
    return displays.map((display, index) => ({
      id: `screen:${index}:0`,
      name: displays.length === 1 ? 'Entire screen' : `Screen ${index + 1}`,
      display_id: String(display.id),
      // Whoever wants a picture asks for the display's own size.
      thumbnail: options.thumbnailSize ? pictureOf(display) : NativeImage.createEmpty(),
      appIcon: null as unknown as Electron.NativeImage,
    }))
  },
}

export type Checked = Conforms<typeof desktopCapturer, Electron.DesktopCapturer>
