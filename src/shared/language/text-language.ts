import { detectWritingLanguage } from '../typing/text/writing-context.ts'

export type TextLanguage = 'de' | 'en' | 'es' | 'fr' | 'ja' | 'ko' | 'pt' | 'ru' | 'th' | 'vi' | 'zh' | 'zh-TW'
/** Told from the others, so that none of them is taken for it. */
type KnownLanguage = TextLanguage | 'it'

/** Short words and everyday ones, which hardly a sentence does without, and letters that others lack. */
const COMMON: readonly (readonly [language: KnownLanguage, words: string, letters?: RegExp])[] = [
  [
    'en',
    'the and is are to of you it that this have has with for my your our his her their i we he she they be not do does did can could will would should at was were from what when where who how why thanks thank please hello good morning tomorrow today yesterday if or but about there here an by been just get let see know want need all any more some out up into than then which a in as me no so on one its add save file open choose try again',
  ],
  [
    'de',
    'der die das und ist sind ich nicht wir ein eine einen mit für auf zu zum zur den dem sie es bitte du mir mich dich haben habe hat kann wann wie was wo wer vielen danke dank guten morgen heute gestern noch schon auch aber oder bei nach von vom im am um ja nein gut uhr wird war kein keine in des als wurde',
    /[ßäöü]/g,
  ],
  [
    'fr',
    'le la les et est je pas nous vous un une des du pour que il elle ce cette dans avec tu ne au aux ça où merci bonjour demain hier sur sont qui mais ou plus bien très beaucoup à j l d qu suis votre notre mon ma en se de',
    /[œèû]/g,
  ],
  [
    'es',
    'el la los las y es no un una que para con por del en me lo mi está de cuándo puedes gracias hola buenos buenas mañana hoy ayer muy muchas pero como cómo dónde te su qué al tengo son nos a o se más sin',
    /[ñ¿¡]/g,
  ],
  [
    'pt',
    'o a os as e é não um uma que para com por do da em me você está na no de eu meu minha obrigado obrigada bom dia olá amanhã hoje ontem muito mas como onde seu sua são ao nós estou vou até se sem mais foi dos das',
    /[ãõ]/g,
  ],
  [
    'it',
    'il lo la gli le e è non un una che per con di del della in mi ci si sono sei ho hai grazie ciao domani oggi ieri molto ma come dove vediamo alle alla buongiorno anche più questo questa in a o se no',
  ],
  [
    'vi',
    'là và không của có tôi anh em cho này được một với đã ở nhé gửi mai các cảm ơn xin chào bạn hôm nay ngày rất',
    /[đơưạảấầẩẫậắằẳẵặẹẻẽếềểễệỉịọỏốồổỗộớờởỡợụủứừửữựỳỵỷỹ]/g,
  ],
]
const WORDS = new Map(COMMON.map(([language, words]) => [language, new Set(words.split(' '))]))

const TRADITIONAL = /[這個們來時會對說還沒發開關點請讓為與過後見嗎謝訂張幾]/

const CHINESE: Readonly<Record<string, string>> = { zh: 'Chinese (Simplified)', 'zh-TW': 'Chinese (Traditional)' }

/** As models are told it, and as the settings name it: "Korean" for "ko". */
export function languageName(code: string): string {
  return CHINESE[code] ?? new Intl.DisplayNames(['en'], { type: 'language' }).of(code) ?? 'English'
}

/** The language that a text is surely written in. */
export function knownLanguageOf(text: string): KnownLanguage | undefined {
  return languageBySigns(text, 1)
}

/** The rest may be names, or words that the text is about. */
const LEAST_OF_SCRIPT = 0.3

function languageBySigns(text: string, leastSigns: number): KnownLanguage | undefined {
  const letters = text.match(/\p{L}/gu)?.length ?? 0
  const isIn = (script: RegExp) => (text.match(script)?.length ?? 0) > letters * LEAST_OF_SCRIPT
  if (isIn(/\p{Script=Thai}/gu)) return 'th'
  if (isIn(/\p{Script=Cyrillic}/gu)) return 'ru'
  const written = detectWritingLanguage(text)
  if (written === 'zh') return TRADITIONAL.test(text) ? 'zh-TW' : 'zh'
  if (written === 'ko' || written === 'ja') return written
  const [best, next] = signsIn(text).toSorted((one, other) => other.signs - one.signs)
  return best && best.signs >= leastSigns && best.signs > (next?.signs ?? 0) ? best.language : undefined
}

function signsIn(text: string): { language: KnownLanguage; signs: number }[] {
  const lower = text.toLowerCase()
  const words = lower.match(/\p{L}+/gu) ?? []
  return COMMON.map(([language, , letters]) => ({
    language,
    signs:
      words.filter((word) => WORDS.get(language)?.has(word)).length +
      (letters ? (lower.match(letters)?.length ?? 0) : 0),
  }))
}

/** A short sentence of Spanish may have more words that are Portuguese as well. */
const SURELY_MORE = 2

const SHORTEST_WITH_KANA = 16

/** Whether a text is surely not in this language, by its English name. */
export function isInOtherLanguage(text: string, name: string): boolean {
  // One word may belong to another language as well.
  const known = languageBySigns(text, 2)
  const [wanted = ''] = name.split(' ')
  const isWanted = (language: string) => languageName(language).startsWith(wanted)
  // "手順" and "会議室" are Japanese as well.
  if (known?.startsWith('zh') && wanted === 'Japanese' && text.length < SHORTEST_WITH_KANA) return false
  if (!known || isWanted(known) || !TOLD_APART.has(wanted)) return false
  const signs = signsIn(text)
  const found = signs.find(({ language }) => language === known)?.signs ?? Number.POSITIVE_INFINITY
  return signs.every(({ language, signs: own }) => !isWanted(language) || own + SURELY_MORE <= found)
}

const TOLD_APART = new Set(
  'English Korean Japanese Chinese Spanish French German Portuguese Vietnamese Russian Thai Italian'.split(' '),
)

/** The language that a text is written in; English where nothing tells. */
export function textLanguageOf(text: string): TextLanguage {
  const known = knownLanguageOf(text)
  return known && known !== 'it' ? known : 'en'
}
