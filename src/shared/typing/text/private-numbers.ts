/** Stands where a private number was. */
const HIDDEN = '…'
const YEAR = '(?:19|20)\\d\\d'
const DATES = [
  `${YEAR}[-./ ]{0,2}[01]?\\d[-./ ]{0,2}[0-3]?\\d`,
  `[0-3]?\\d[-./ ]{1,2}[01]?\\d[-./ ]{1,2}${YEAR}`,
  `${YEAR}[-–/ ]${YEAR}`,
]
/** As long as the numbers of cards, accounts, people and telephones */
const LONG = '\\p{Nd}(?:[^\\S\\n]?[\\p{Pd}().·]?[^\\S\\n]?\\p{Nd}){7,}'
/** As passwords and keys of programs are */
const MIXED = '(?<![\\p{L}\\p{N}])(?=[a-z]*\\d)(?=\\d*[a-z])[a-z\\d]{16,}'
const NUMBER = new RegExp(`(?:${DATES.join('|')})(?!\\d)|(?<hidden>${LONG}|${MIXED})`, 'giu')

/** The text as others may see it: without long numbers that are no dates. */
export function hidePrivateNumbers(text: string): string {
  return text.replace(NUMBER, (number, hidden?: string) => (hidden ? HIDDEN : number))
}

export function holdsPrivateNumber(text: string): boolean {
  return hidePrivateNumbers(text) !== text
}

/** Whether a private number is being typed. */
export function endsInPrivateNumber(text: string): boolean {
  return /\p{Nd}$/u.test(text) && hidePrivateNumbers(text).endsWith(HIDDEN)
}
