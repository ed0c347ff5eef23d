import { type CSSProperties, type HTMLAttributes, useRef } from 'react'
import classes from './ui.module.css'
import { fillRoundedBar, useWaveCanvas, type WaveFrame } from './use-wave-canvas.ts'
import { stepSmoothedAudioLevel } from './wave-math.ts'

interface AudioVisualizerBarProps extends HTMLAttributes<HTMLDivElement> {
  audioLevel?: number
  bars?: number
  height?: number
  barWidth?: number
  gap?: number
  active?: boolean
  style?: CSSProperties
}

/** A centred row of level bars: breathing while active, lifted most in the middle by speech. */
export function AudioVisualizerBar({
  audioLevel = 0,
  bars = 32,
  height = 48,
  barWidth = 3,
  gap = 2,
  active = true,
  style,
  ...others
}: AudioVisualizerBarProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const smoothed = useRef(0)

  const draw = ({ context, gradient, width, now }: WaveFrame) => {
    const step = barWidth + gap
    if (!(barWidth > 0) || !(step > 0)) return
    const wanted = Number.isFinite(bars) ? Math.max(0, Math.floor(bars)) : 0
    const count = Math.min(wanted, Math.floor(width / step))
    const startX = (width - (count * step - gap)) / 2
    const time = now / 1000
    context.fillStyle = gradient
    for (let bar = 0; bar < count; bar += 1) {
      const distance = Math.abs(bar - (count - 1) / 2) / (count / 2)
      const bell = Math.cos((distance * Math.PI) / 2)
      const idle = active
        ? Math.sin(time * 2.5 + bar * 0.3) * 0.3 + Math.cos(time * 1.5 + bar * 0.15) * 0.2 + 0.5
        : 0.15
      const amplitude =
        smoothed.current > 0.02
          ? Math.min(1, smoothed.current * (0.4 + bell * 0.6) + idle * 0.1)
          : idle * (active ? 0.28 : 0.08)
      const barHeight = Math.max(3, amplitude * height * 0.9)
      fillRoundedBar(context, startX + bar * step, (height - barHeight) / 2, barWidth, barHeight)
    }
  }

  useWaveCanvas(
    canvas,
    () => {
      smoothed.current = stepSmoothedAudioLevel(smoothed.current, audioLevel)
    },
    draw,
  )
  return (
    <div className={classes.visualizer} style={{ height, ...style }} aria-hidden="true" {...others}>
      <canvas ref={canvas} />
    </div>
  )
}
