import type { CSSProperties } from 'react'
import { vyraPalette } from '../ui/tokens.ts'
import { resolveSpeakerColorIndex } from './detail/transcript-segments.ts'

const { purple, green, orange, red, blue } = vyraPalette.tag
const SPEAKER_COLOURS = [purple, green, orange, red, blue] as const

/** The style sheet derives text, background and border from the one colour. */
export function getSpeakerStyle(speaker: string): CSSProperties {
  const colour = SPEAKER_COLOURS[resolveSpeakerColorIndex(speaker, SPEAKER_COLOURS.length)]
  return { '--speaker': colour } as CSSProperties
}
