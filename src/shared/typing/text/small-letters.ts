/**
 * For texts in small letters. An expression that ignores the case of all the world's letters itself takes so long to
 * be made at its first use that long ones hold up everything for a quarter of a second each.
 */
export function forSmallLetters(pattern: string, flags = 'u'): RegExp {
  const small = pattern.replace(/\\[pP]\{[^}]+\}|\\.|\p{Lu}/gu, (part) => (part.length > 1 ? part : part.toLowerCase()))
  return new RegExp(small, flags)
}
