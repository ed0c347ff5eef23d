import { app } from 'electron'
import { configGet } from '../settings/config-service.ts'

/** What the user probably speaks, the likeliest first: the program's language, the system's, English. */
export function spokenLanguages(): string[] {
  const languages = [configGet('language'), ...app.getPreferredSystemLanguages(), 'en']
  return [...new Set(languages.map((language) => language.toLowerCase().split(/[-_]/)[0] ?? ''))].filter(Boolean)
}
