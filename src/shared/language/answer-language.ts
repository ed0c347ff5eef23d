import { languageName, textLanguageOf } from './text-language.ts'

/** An instruction as models get it: in Korean where Korean is worked on, in English for all other languages. */
export interface Instruction<Told = string> {
  ko: Told
  en: Told
}

/** For a text that stays in its language. */
export function instructionFor<Told>(text: string, instruction: Instruction<Told>): Told {
  return textLanguageOf(text) === 'ko' ? instruction.ko : instruction.en
}

/** For an answer in the language that the user reads, whatever they are asked about. */
export function answeredIn(locale: string, { ko, en }: Instruction): string {
  return !locale || locale === 'ko' ? ko : `${en}\n\nWrite your whole answer in ${languageName(locale)}.`
}
