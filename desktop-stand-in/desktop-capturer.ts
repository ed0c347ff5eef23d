import type { Display, Size } from 'electron'
import type { Conforms } from './conformity.ts'
import { NativeImage } from './native-image.ts'
import { record } from './recorder.ts'
import { physicalBounds } from './screen.ts'
import { surroundings } from './state.ts'

function pictureOf(display: Display, largest: Size): Electron.NativeImage {
  const pixels = surroundings.captureArea?.(physicalBounds(display))
  if (!pixels || largest.width === 0 || largest.height === 0) return NativeImage.createEmpty()
  const picture = NativeImage.fromPixels(pixels)
  const scale = Math.min(1, largest.width / pixels.width, largest.height / pixels.height)
  if (scale === 1) return picture
  return picture.resize({ width: Math.round(pixels.width * scale), height: Math.round(pixels.height * scale) })
}

/** Knows screens and no single windows. */
export const desktopCapturer = {
  async getSources(options: Electron.SourcesOptions): Promise<Electron.DesktopCapturerSource[]> {
    record('desktopCapturer.getSources', [options])
    if (!options.types.includes('screen')) return []
    const { displays } = surroundings
    return displays.map((display, index) => ({
      id: `screen:${index}:0`,
      name: displays.length === 1 ? 'Entire screen' : `Screen ${index + 1}`,
      display_id: String(display.id),
      thumbnail: pictureOf(display, options.thumbnailSize ?? { width: 150, height: 150 }),
      appIcon: null as unknown as Electron.NativeImage,
    }))
  },
}

export type Checked = Conforms<typeof desktopCapturer, Electron.DesktopCapturer>
