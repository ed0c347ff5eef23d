import { useRef } from 'react'
import classes from './ui.module.css'
import { fillRoundedBar, useWaveCanvas, type WaveFrame } from './use-wave-canvas.ts'
import { clampAudioLevel, seeded, stepSmoothedAudioLevel } from './wave-math.ts'

interface GradientWaveProps {
  audioLevel?: number
  idleAmplitude?: number
  speed?: number
  barWidth?: number
  barGap?: number
  glow?: number
  height?: number | string
}

const positive = (value: number, otherwise: number) => (Number.isFinite(value) ? Math.max(0, value) : otherwise)

/** A band of bars across its whole width that rise with the voice. */
export function GradientWave({
  audioLevel = 0,
  idleAmplitude = 0,
  speed = 1,
  barWidth = 3,
  barGap = 3,
  glow = 0,
  height = '100%',
}: GradientWaveProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const smoothed = useRef(0)
  const startedAt = useRef<number | null>(null)

  const draw = ({ context, gradient, colors, width, height: boxHeight, now }: WaveFrame) => {
    const step = barWidth + barGap
    if (!(barWidth > 0) || !(step > 0)) return
    startedAt.current ??= now
    const time = ((now - startedAt.current) / 1000) * positive(speed, 1)
    const centerY = boxHeight / 2
    const maxHalf = Math.max(1.5, boxHeight / 2 - 1)
    const amplitude = clampAudioLevel(idleAmplitude)
    context.fillStyle = gradient
    context.shadowBlur = positive(glow, 0)
    context.shadowColor = colors[1] ?? 'transparent'
    for (let bar = 0; bar < Math.max(1, Math.floor(width / step)); bar += 1) {
      const seed = seeded(bar)
      const idle =
        (Math.sin(time * 1.4 + bar * 0.35) * 0.5 + 0.5) * 0.55 +
        (Math.sin(time * 0.7 + bar * 0.11 + seed * 6.28) * 0.5 + 0.5) * 0.45
      const envelope = amplitude * (0.25 + idle * 0.75) + smoothed.current * (0.4 + seed * 0.6)
      const half = Math.max(1.5, Math.min(1, envelope) * maxHalf)
      fillRoundedBar(context, bar * step, centerY - half, barWidth, half * 2)
    }
    context.shadowBlur = 0
  }

  useWaveCanvas(
    canvas,
    () => {
      smoothed.current = stepSmoothedAudioLevel(smoothed.current, audioLevel, 0.4, 0.08)
    },
    draw,
  )
  return (
    <div className={classes.wave} style={{ height }} aria-hidden="true">
      <canvas ref={canvas} />
    </div>
  )
}
