const FIRST_LEAD_BYTE = 0xb0
const LAST_LEAD_BYTE = 0xc8
const FIRST_TRAIL_BYTE = 0xa1
const LAST_TRAIL_BYTE = 0xfe

/** The 2,350 syllables of the Korean standard code KS X 1001: all that ordinary Korean needs. */
const COMMON_SET: ReadonlySet<string> = new Set(
  new TextDecoder('euc-kr').decode(
    Uint8Array.from(
      span(FIRST_LEAD_BYTE, LAST_LEAD_BYTE).flatMap((lead) =>
        span(FIRST_TRAIL_BYTE, LAST_TRAIL_BYTE).flatMap((trail) => [lead, trail]),
      ),
    ),
  ),
)

export function isCommonHangulSyllable(character: string): boolean {
  return COMMON_SET.has(character)
}

function span(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}
