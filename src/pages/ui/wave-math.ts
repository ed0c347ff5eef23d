import { RAW } from '../../shared/theme/tokens.ts'

type WaveColors = readonly [string, string, string, string]

const PROPERTIES = ['--vy-gradient-wave1', '--vy-gradient-wave2', '--vy-gradient-wave3', '--vy-gradient-wave4'] as const

const { wave1, wave2, wave3, wave4 } = RAW.dark.gradient
const WAVE_FALLBACK: WaveColors = [wave1, wave2, wave3, wave4]

export function readWaveGradientColors(): WaveColors {
  if (typeof document === 'undefined') return WAVE_FALLBACK
  const computed = getComputedStyle(document.documentElement)
  return PROPERTIES.map(
    (property, index) => computed.getPropertyValue(property).trim() || WAVE_FALLBACK[index],
  ) as unknown as WaveColors
}

export function clampAudioLevel(level: number): number {
  return Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 0
}

/** Follows a rising level within a few frames and lets a falling one decay slowly. */
export function stepSmoothedAudioLevel(current: number, rawLevel: number, attack = 0.35, release = 0.08): number {
  const from = clampAudioLevel(current)
  const target = clampAudioLevel(rawLevel)
  return from + (target - from) * (target > from ? attack : release)
}

export function buildWaveLinearGradient(
  context: CanvasRenderingContext2D,
  width: number,
  colors: WaveColors,
): CanvasGradient {
  const gradient = context.createLinearGradient(0, 0, width, 0)
  const stops = [0, 0.38, 0.7, 1]
  colors.forEach((color, index) => {
    gradient.addColorStop(stops[index] ?? 1, color)
  })
  return gradient
}

/** A fixed pseudo-random number in [0, 1) for each bar, so that neighbours differ but never flicker. */
export function seeded(index: number): number {
  const value = Math.sin(index * 127.1 + 311.7) * 43758.5453
  return value - Math.floor(value)
}
