import { detectWritingLanguage } from '../typing/text/writing-context.ts'

export type TextLanguage = 'de' | 'en' | 'es' | 'fr' | 'ja' | 'ko' | 'pt' | 'ru' | 'th' | 'vi' | 'zh' | 'zh-TW'

/** Short words that hardly a sentence does without, and that few other languages have. */
const COMMON_WORDS: Partial<Record<TextLanguage, RegExp>> = {
  en: /^(?:the|and|is|are|to|of|you|it|that|this|have|with|for|my|i|we|be|not|do|can|at|was)$/,
  de: /^(?:der|die|das|und|ist|ich|nicht|wir|ein|eine|mit|für|auf|zu|den|dem|sie|es|bitte|du|mir|haben|kann|wann|wie)$/,
  fr: /^(?:le|la|les|et|est|je|pas|nous|vous|un|une|des|du|pour|que|il|ce|dans|avec|tu|ne|au|ça|où)$/,
  es: /^(?:el|la|los|las|y|es|no|un|una|que|para|con|por|del|en|me|lo|se|mi|está|de|cuándo|puedes)$/,
  pt: /^(?:o|a|os|as|e|é|não|um|uma|que|para|com|por|do|da|em|me|você|está|na|no|de|eu|meu)$/,
  vi: /^(?:là|và|không|của|có|tôi|anh|em|cho|này|được|một|với|đã|ở|nhé|gửi|mai|các)$/,
}
const TRADITIONAL = /[這個們來時會對說還沒發開關點請讓為與過後見嗎謝訂張幾]/

/** As models are told it: "Korean" for "ko". */
export function languageName(code: string): string {
  return new Intl.DisplayNames(['en'], { type: 'language' }).of(code) ?? 'English'
}

/** The language that a text is written in; English where its letters don't tell. */
export function textLanguageOf(text: string): TextLanguage {
  if (/\p{Script=Thai}/u.test(text)) return 'th'
  if (/\p{Script=Cyrillic}/u.test(text)) return 'ru'
  const written = detectWritingLanguage(text)
  if (written === 'zh') return TRADITIONAL.test(text) ? 'zh-TW' : 'zh'
  if (written === 'ko' || written === 'ja') return written
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? []
  const counts = Object.entries(COMMON_WORDS).map(([language, common]) => ({
    language: language as TextLanguage,
    count: words.filter((word) => common.test(word)).length,
  }))
  return counts.reduce((best, other) => (other.count > best.count ? other : best)).language
}
