import type { Expected } from '../../shared/dictation/requested-text.ts'
import { languagesNamedIn } from '../../shared/language/language-names.ts'
import { languageOf } from '../../shared/language/text-language.ts'

/**
 * What is sure of an answer to a person's own order. It is in a language that the order or the text has, unless the
 * order names one; and who only wants a text written better wants no other numbers in it. `shown` came with the text.
 */
export function expectedOf(order: string, text: string, shown = '', target = languageAskedFor(order, text)): Expected {
  if (target && !ASKS_FOR_MORE.test(order)) {
    return { order: `${order}\n${shown}`, languages: [target], result: 'translation' }
  }
  const languages =
    TRANSLATES.test(order) || languagesNamedIn(order).length > 0
      ? []
      : [text, order, ...shown.split('\n')].flatMap((each) => languageOf(each) ?? [])
  return { order: `${order}\n${shown}`, languages, ...(STYLE_ALONE.test(order.trim()) && { result: 'rewriting' }) }
}

const TRANSLATES = /transl|übersetz|tradu|перев|번역|翻訳|翻[译譯]|แปล|dịch/i

/** "Translate this into German", and neither "this German letter" nor "into German as a table". */
function languageAskedFor(order: string, text: string): string | undefined {
  const into = TRANSLATES.test(order) ? INTO.exec(order)?.slice(1).join('') : undefined
  const [named, other] = into ? languagesNamedIn(into) : []
  return other || named === languageOf(text) ? undefined : named
}

/** The language, and behind it nothing but manners. */
const INTO = new RegExp(
  `(?:${[
    String.raw`(?<!\p{L})(?:into|to|in|ins|auf|en|al|a|au|para|em|на) (\p{L}+(?: \p{L}+)?)`,
    String.raw`(?<!\p{L})(tiếng \p{L}+(?: \p{L}+){0,2})`,
    String.raw`(?:เป็น|[成为為])(\S+)`,
    String.raw`(\S+)(?:로|に|へ) ?(?:번역|翻訳)\S*(?: \S{1,3}){0,2}`,
  ].join(
    '|',
  )})(?:,? (?:please|for me|bitte|übersetz\\p{L}*|s['’]il \\S+ pla[iî]t|por favor|пожалуйста|перев\\p{L}+))*\\W*$`,
  'iu',
)

/** "… and explain the idioms." */
const ASKS_FOR_MORE =
  /[,;:\n]|(?<!\p{L})(?:and|then|but|with|as|als|comme|como|как|und|dann|aber|mit|et|puis|avec|y|e|con|com|и|с)(?!\p{L})|[하해]고|[해하][서여]|다음|[뒤후]에|して|[并並]|และ|(?<!\p{L})(?:và|với)(?!\p{L})/iu

/** "Translate this", and not into which language. */
export const leavesLanguageOpen = (order: string) => TRANSLATES.test(order) && languagesNamedIn(order).length === 0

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
