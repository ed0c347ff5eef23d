const KOREAN = 'euc-kr'
const FIRST_SYLLABLE = 0xac00
const LAST_SYLLABLE = 0xd7a3
const FIRST_LEAD = 0x81
const LAST_LEAD = 0xc6
/** From here on the places beyond belong to what was there before. */
const FIRST_SHARED_LEAD = 0xa1

/**
 * Text as Korean Windows writes it. Node's own decoder knows only the older half of it and lacks 8,822 syllables,
 * "됬" among them, and two signs.
 */
export function decodeKorean(bytes: Uint8Array): string {
  const decoder = new TextDecoder(KOREAN)
  let text = ''
  let start = 0
  for (let index = 0; index < bytes.length; index++) {
    const lead = bytes[index] as number
    if (lead < FIRST_LEAD) continue
    const syllable = addedSyllables().get(lead * 256 + (bytes[index + 1] ?? 0))
    if (syllable) {
      text += decoder.decode(bytes.subarray(start, index)) + syllable
      start = index + 2
    }
    index++
  }
  return text + decoder.decode(bytes.subarray(start))
}

let added: Map<number, string> | undefined

/** Windows put all that was missing into the free places, one after the other. */
function addedSyllables(): Map<number, string> {
  if (added) return added
  const decoder = new TextDecoder(KOREAN)
  const known = new Set<string>()
  for (let lead = 0xb0; lead <= 0xc8; lead++) {
    for (let trail = 0xa1; trail <= 0xfe; trail++) known.add(decoder.decode(Uint8Array.of(lead, trail)))
  }
  added = new Map([
    [0xa2e6, '€'],
    [0xa2e7, '®'],
  ])
  let code = FIRST_SYLLABLE
  for (let lead = FIRST_LEAD; lead <= LAST_LEAD; lead++) {
    for (let trail = 0x41; trail <= (lead < FIRST_SHARED_LEAD ? 0xfe : 0xa0); trail++) {
      if ((trail > 0x5a && trail < 0x61) || (trail > 0x7a && trail < 0x81)) continue
      while (known.has(String.fromCharCode(code))) code++
      if (code > LAST_SYLLABLE) return added
      added.set(lead * 256 + trail, String.fromCharCode(code++))
    }
  }
  return added
}
