import type { CSSProperties } from 'react'
import { vyraPalette } from '../ui/tokens.ts'

const { purple, green, orange, red, blue } = vyraPalette.tag
const SPEAKER_COLOURS = [purple, green, orange, red, blue] as const

/** The style sheet derives text, background and border from the one colour. */
export function getSpeakerStyle(speaker: string): CSSProperties {
  const colour = SPEAKER_COLOURS[resolveSpeakerColorIndex(speaker, SPEAKER_COLOURS.length)]
  return { '--speaker': colour } as CSSProperties
}

/** The same colour for the same speaker on every screen: by number where the label has one, else by hash. */
export function resolveSpeakerColorIndex(speaker: string, paletteSize = 5): number {
  const size = Math.max(1, Math.trunc(paletteSize) || 1)
  const label = speaker.trim()
  if (!label || size === 1) return 0
  const engineNumber = /^SPEAKER_([0-9]+)$/i.exec(label)?.[1]
  if (engineNumber !== undefined) return Number(engineNumber) % size
  const digits = /[0-9]+$/.exec(label)?.[0]
  if (digits !== undefined) return (Number(digits) - (digits.startsWith('0') ? 0 : 1)) % size
  return hash(label.toLowerCase()) % size
}

/** FNV-1a, a whole code unit at a time. */
function hash(text: string): number {
  let value = 2166136261
  for (let index = 0; index < text.length; index += 1) {
    value = Math.imul(value ^ text.charCodeAt(index), 16777619)
  }
  return value >>> 0
}
