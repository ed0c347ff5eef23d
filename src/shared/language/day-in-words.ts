/** For language models, which know no calendar: they must be told what "last month" and "on Friday" mean. */
export function dayInWords(language: 'en' | 'ko', timestamp = Date.now()): string {
  return new Date(timestamp).toLocaleDateString(language, { dateStyle: 'full' })
}
