import { type RefObject, useEffect, useRef } from 'react'
import { buildWaveLinearGradient, readWaveGradientColors } from './wave-math.ts'

const COLOR_REFRESH_FRAMES = 60

export interface WaveFrame {
  context: CanvasRenderingContext2D
  gradient: CanvasGradient
  colors: readonly string[]
  width: number
  height: number
  /** Milliseconds of the window's clock, which stands still for who wants nothing to move by itself. */
  now: number
}

/**
 * Runs one drawing loop on a canvas that fills its parent. `draw` is read anew each frame, so new
 * levels never restart the loop; `advance` runs also while there is nothing to draw on.
 */
export function useWaveCanvas(
  canvasRef: RefObject<HTMLCanvasElement | null>,
  advance: () => void,
  draw: (frame: WaveFrame) => void,
): void {
  const latest = useRef({ advance, draw })
  latest.current = { advance, draw }

  useEffect(() => {
    const canvas = canvasRef.current
    const box = canvas?.parentElement
    const context = canvas?.getContext('2d')
    if (!canvas || !box || !context) return

    const wantsStillness = window.matchMedia('(prefers-reduced-motion: reduce)')
    let width = 0
    let height = 0
    let colors = readWaveGradientColors()
    let gradient: CanvasGradient | null = null
    let frameNumber = 0
    let pending = 0

    const rebuildGradient = () => {
      gradient = width > 0 ? buildWaveLinearGradient(context, width, colors) : null
    }
    const resize = () => {
      const ratio = window.devicePixelRatio || 1
      width = box.clientWidth
      height = box.clientHeight
      canvas.width = Math.max(1, Math.round(width * ratio))
      canvas.height = Math.max(1, Math.round(height * ratio))
      context.setTransform(ratio, 0, 0, ratio, 0, 0)
      rebuildGradient()
    }
    const frame = (now: number) => {
      frameNumber += 1
      if (frameNumber % COLOR_REFRESH_FRAMES === 0) {
        const fresh = readWaveGradientColors()
        if (fresh.join() !== colors.join()) {
          colors = fresh
          rebuildGradient()
        }
      }
      latest.current.advance()
      context.clearRect(0, 0, width, height)
      if (gradient && width > 0 && height > 0) {
        latest.current.draw({ context, gradient, colors, width, height, now: wantsStillness.matches ? 0 : now })
      }
      pending = requestAnimationFrame(frame)
    }

    const observer = new ResizeObserver(resize)
    observer.observe(box)
    resize()
    pending = requestAnimationFrame(frame)
    return () => {
      cancelAnimationFrame(pending)
      observer.disconnect()
    }
  }, [canvasRef])
}

export function fillRoundedBar(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  width: number,
  height: number,
): void {
  context.beginPath()
  context.roundRect(x, y, width, height, Math.min(width, height) / 2)
  context.fill()
}
