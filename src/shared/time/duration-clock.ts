export interface DurationClockOptions {
  /** Rounds down unless told otherwise. */
  rounding?: 'round' | 'floor'
  showHours?: boolean
  padMinutes?: boolean
}

/** "m:ss", or "h:mm:ss" from one hour on where hours are wanted. */
export function formatDurationClockFromSeconds(seconds: number, options: DurationClockOptions = {}): string {
  const safe = Number.isFinite(seconds) ? Math.max(0, seconds) : 0
  const whole = options.rounding === 'round' ? Math.round(safe) : Math.floor(safe)
  const two = (value: number) => String(value).padStart(2, '0')
  const hours = Math.floor(whole / 3600)
  if (options.showHours && hours > 0) return `${hours}:${two(Math.floor((whole % 3600) / 60))}:${two(whole % 60)}`
  const minutes = Math.floor(whole / 60)
  return `${options.padMinutes ? two(minutes) : minutes}:${two(whole % 60)}`
}

export function formatDurationClockFromMs(milliseconds: number, options?: DurationClockOptions): string {
  return formatDurationClockFromSeconds(milliseconds / 1000, options)
}
