import type { Display, MessageBoxReturnValue, Rectangle, SaveDialogReturnValue } from 'electron'
import type { Pixels } from './native-image.ts'

export function makeDisplay(bounds: Rectangle, more: Partial<Display> = {}): Display {
  const { workArea = bounds, scaleFactor = 1 } = more
  return {
    id: 1,
    label: '',
    bounds,
    workArea,
    size: { width: bounds.width, height: bounds.height },
    workAreaSize: { width: workArea.width, height: workArea.height },
    nativeOrigin: { x: bounds.x * scaleFactor, y: bounds.y * scaleFactor },
    scaleFactor,
    rotation: 0,
    internal: false,
    detected: true,
    monochrome: false,
    colorDepth: 24,
    colorSpace: '',
    depthPerComponent: 8,
    displayFrequency: 60,
    maximumCursorSize: { width: 0, height: 0 },
    accelerometerSupport: 'unknown',
    touchSupport: 'unknown',
    ...more,
  }
}

const initial = () => ({
  displays: [makeDisplay({ x: 0, y: 0, width: 1920, height: 1080 })],
  cursor: undefined as { x: number; y: number } | undefined,
  /** What an area of the screen shows, in the hardware's pixels. Without it captures come out empty. */
  captureArea: undefined as ((area: Rectangle) => Pixels | undefined) | undefined,
  isEncryptionAvailable: true,
  hasTray: true,
  isLoadingHeld: false,
  saveDialogAnswer: { canceled: true, filePath: '' } as SaveDialogReturnValue,
  messageBoxAnswer: undefined as MessageBoxReturnValue | undefined,
})

/** What the person and the system around the program do; tests change it through steering.ts. */
export const surroundings = initial()

export function resetSurroundings(): void {
  Object.assign(surroundings, initial())
}
