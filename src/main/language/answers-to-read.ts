import { doubtsIn, type Expected } from '../../shared/dictation/requested-text.ts'
import { languageName, languageOf } from '../../shared/language/text-language.ts'
import { configGet } from '../settings/config-service.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

/** Who reads an answer knows the program's language, and that of what it is about. */
export function languagesToRead(...texts: readonly string[]): string[] {
  return [languageName(configGet('language')), ...texts.flatMap((text) => languageOf(text) ?? [])]
}

/** Minutes must be more than their transcript again. Of one that was condensed before, little can be left out. */
export function documentOf(transcript: string, condensed: string): Expected {
  const languages = languagesToRead(transcript)
  return condensed.length < transcript.length / 2 ? { languages } : { languages, result: 'document' }
}

/**
 * A document or an answer says itself what of it nobody said. To refuse it would help nobody: it may have worked out a
 * sum, or found other words for the same.
 */
export function withDoubts(source: string, text: string): string {
  const doubts = doubtsIn(source, text).join(' · ')
  return doubts ? `${text}\n\n> ${getPopupTranslator()('meetings.doc.doubts', { doubts })}` : text
}

/** As a model may hear its answer again: it would learn to write such notes itself. */
export function withoutDoubts(text: string): string {
  return text.replace(/\n\n> [^\n]*$/, '')
}
