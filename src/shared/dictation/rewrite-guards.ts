const TIMESTAMP_MARKER_ANY = /\[\d{1,3}:\d{2}\]/
const TIMESTAMP_MARKER_LINE = /^\s*\[\d{1,3}:\d{2}\]\s*/
const SPEAKER_MARKER = /\[(?:화자\s*\d+|SPEAKER[\s_-]?\d+)\]/gi

/** Words that change what a sentence claims, and that models like to drop. */
const PROTECTED_QUALIFIERS = '거의 대부분 아직 대략 최소 최대 반드시 전혀 별로 특히 주로 일부 전체 매번 자주 약'.split(
  ' ',
)

/** Removes times and speakers that a language model added to a transcript. */
export function stripInventedMarkers(
  input: string,
  output: string,
  options: { allowSpeakerMarkers?: boolean } = {},
): string {
  const normalize = (marker: string) => marker.replace(/\s+/g, ' ').toLowerCase()
  const hadTimes = TIMESTAMP_MARKER_ANY.test(input)
  const speakers = new Set(input.match(SPEAKER_MARKER)?.map(normalize))
  const stripLine = (line: string) => {
    const timed = hadTimes ? line : line.replace(TIMESTAMP_MARKER_LINE, '')
    const known = options.allowSpeakerMarkers
      ? timed
      : timed.replace(SPEAKER_MARKER, (marker) => (speakers.has(normalize(marker)) ? marker : ''))
    return known.trimStart().replace(/[ \t]{2,}/g, ' ')
  }
  return output.split('\n').map(stripLine).join('\n').trim()
}

/** Puts dropped qualifiers back in front of the word that they stood before. */
export function restoreProtectedQualifiers(input: string, output: string): string {
  let restored = output
  for (const qualifier of PROTECTED_QUALIFIERS) {
    if (!input.includes(qualifier) || restored.includes(qualifier)) continue
    const anchor = new RegExp(`(?<!\\p{L})${qualifier}\\s+(\\p{L}[\\p{L}\\p{N}]*)`, 'u').exec(input)?.[1]
    const at = anchor ? restored.indexOf(anchor) : -1
    if (at !== -1) restored = `${restored.slice(0, at)}${qualifier} ${restored.slice(at)}`
  }
  return restored
}
