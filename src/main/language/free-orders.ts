import type { Expected } from '../../shared/dictation/requested-text.ts'
import { namesLanguage } from '../../shared/language/language-names.ts'
import { languageOf } from '../../shared/language/text-language.ts'

/**
 * What is sure of an answer to a person's own order. It is in a language that the order or the text has, unless the
 * order names one; and who only wants a text written better wants no other numbers in it. `shown` came with the text.
 */
export function expectedOf(order: string, text: string, shown = ''): Expected {
  const languages =
    TRANSLATES.test(order) || namesLanguage(order)
      ? []
      : [text, order, ...shown.split('\n')].flatMap((each) => languageOf(each) ?? [])
  return { order: `${order}\n${shown}`, languages, ...(STYLE_ALONE.test(order.trim()) && { result: 'rewriting' }) }
}

const TRANSLATES = /transl|übersetz|tradu|перев|번역|翻訳|翻[译譯]|แปล|dịch/i

/** "Translate this", and not into which language. */
export const leavesLanguageOpen = (order: string) => TRANSLATES.test(order) && !namesLanguage(order)

/** "Make it shorter": how a text is written, and nothing of what it says. */
const STYLE_ALONE = new RegExp(
  `^(?:${[
    '(?:please )?(?:make|write|put|rewrite) (?:this|it|that)(?: text)?(?: \\p{L}+)? (?:formal|polite|profession|friendl|casual|short|concise|simpl|clear)\\p{L}*',
    '(?:please )?(?:correct|fix|check) (?:the|my|any|all) (?:\\p{L}+ )?(?:grammar|spelling|typos|mistakes)',
    '(?:bitte )?(?:schreib|mach|formulier)\\p{L}* (?:das|es|den text)(?: \\p{L}+)? (?:förmlich|höflich|freundlich|kürzer|knapp|einfach)\\p{L}*',
    '(?:이 ?(?:글|걸|거)\\S? ?)?(?:좀 )?(?:더 )?(?:격식|공손|정중|친절|부드럽|짧|간결|쉽|맞춤법)\\S*(?: 있게)? (?:써|바꿔|고쳐|다듬어|줄여)[ 가-힣]*',
  ].join('|')})\\W*$`,
  'iu',
)
