/** Words that change what a sentence claims, and that models like to drop. */
const PROTECTED_QUALIFIERS = '거의 대부분 아직 대략 최소 최대 반드시 전혀 별로 특히 주로 일부 전체 매번 자주 약'.split(
  ' ',
)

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

const TIMESTAMP_MARKER = /\[\d{1,3}:\d{2}\]/
const TIMESTAMP_MARKER_LINE = /^\s*\[\d{1,3}:\d{2}\]\s*/
const SPEAKER_MARKER = /\[(?:화자\s*\d+|SPEAKER[\s_-]?\d+)\]/gi

/** Takes away times and speakers that the text didn't have. */
export function stripInventedMarkers(input: string, output: string): string {
  const normal = (marker: string) => marker.replace(/\s+/g, ' ').toLowerCase()
  const known = input.match(SPEAKER_MARKER)?.map(normal) ?? []
  const hasTimes = TIMESTAMP_MARKER.test(input)
  const lines = output.split('\n').map((line) =>
    (hasTimes ? line : line.replace(TIMESTAMP_MARKER_LINE, ''))
      .replace(SPEAKER_MARKER, (marker) => (known.includes(normal(marker)) ? marker : ''))
      .trimStart()
      .replace(/[ \t]{2,}/g, ' '),
  )
  return lines.join('\n').trim()
}
