const LENGTH = 160

const wordsOf = (text: string) => new Set(text.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu))

/**
 * The part of a passage that has most to do with what was asked and answered. Passages are cut anywhere, so that the
 * first word may be half of one. What marks a heading says nothing here.
 */
export function passageExcerpt(passage: string, about: string): string {
  const text = passage.replace(/(?<!\S)#{1,6}\s+/g, '').trim()
  const sentences = text.replace(/^\p{Ll}\S*\s+/u, '… ').split(/(?<=[.!?。！？])\s+|\n+/)
  const words = wordsOf(about)
  const shared = sentences.map((sentence) => [...wordsOf(sentence)].filter((word) => words.has(word)).length)
  const excerpt = sentences.slice(shared.indexOf(Math.max(...shared))).join(' ')
  if (excerpt.length <= LENGTH) return excerpt
  return `${excerpt.slice(0, LENGTH).replace(/\s\S{1,20}$/, '')}\u00a0…`
}
