import { isValidLocale } from './lookup.ts'

/**
 * Dates and times are written as where the user lives, if that is in the program's language: "28 December, 17:05" in
 * Leeds. Of the system's languages the first counts.
 */
export function regionalLocale(locale: string, systemLanguages: readonly string[]): string {
  const isOfRegion = (language: string) => language.startsWith(`${locale}-`) && !isValidLocale(language)
  return systemLanguages.find(isOfRegion) ?? locale
}
