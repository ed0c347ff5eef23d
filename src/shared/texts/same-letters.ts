/** Latin letters with accents, and "ё": many type them without. */
const ACCENTED = /[À-ɏḀ-ỿЁё]/g

/** For comparing: alike in either case, with accents or without. */
export function sameLetters(text: string): string {
  const plain = text.normalize('NFC').replace(ACCENTED, (letter) => letter.normalize('NFD').charAt(0))
  return plain.toLowerCase().replaceAll('đ', 'd')
}
