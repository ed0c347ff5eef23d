/**
 * Takes out the fillers, self-repairs and spoken forms that a transcript has and written text doesn't. The
 * language is the recogniser's: "en", "en_us" or "english", as each provider names it.
 */
export function cleanDictatedText(text: string, language = 'ko'): string {
  const input = text.trim()
  if (input === '') return text

  let cleaned = input
    .replace(REPAIR_WITH_ANIRA, '')
    .replace(REPAIR_WITH_INTERJECTION, '')
    .replace(FILLER_PAIR, '')
    .replace(FILLER, '')
    .replace(LONE_AH, '')
  // In other languages "um" is a word, and one may rightly follow itself: "quero um café", "nous nous voyons".
  const isKnown = KOREAN_OR_ENGLISH.test(language)
  if (isKnown) cleaned = cleaned.replace(ENGLISH_FILLER, '')
  cleaned = dropLoneGeu(cleaned)
  if (isKnown) {
    cleaned = cleaned.replace(REPETITION, (match, word: string) =>
      INTENTIONAL_REDUPLICATIONS.has(word) || /^\d+$/.test(word) ? match : word,
    )
  }
  for (const [pattern, written] of SPOKEN_FORMS) cleaned = cleaned.replace(pattern, written)
  if (PC_CONTEXT.some((word) => cleaned.includes(word))) cleaned = cleaned.replace(MISHEARD_PC, 'PC$1')
  // The test spares long texts without spaces a search that backtracks at every character.
  if (cleaned.includes('타이핑하면')) {
    cleaned = cleaned.replace(REPEATED_TYPING, (_match, typed: string, tongue = '') => `${typed} ${tongue}타이핑하면`)
  }
  return cleaned.replace(/\s{2,}/g, ' ').trim() || input
}

/** The determiner 그 ("that") stays only where the next word can be modified by it. */
function dropLoneGeu(text: string): string {
  const tokens = text.trim().split(/\s+/)
  return tokens
    .filter((token, index) => {
      if (token !== '그') return true
      const next = tokens[index + 1]
      return next !== undefined && next !== '그' && !NON_MODIFIABLE_AFTER_GEU.test(next)
    })
    .join(' ')
}

const INTENTIONAL_REDUPLICATIONS = new Set(
  '조금 하나 하루 차근 천천히 매우 정말 진짜 너무 자주 많이 빨리 점점 다들 각각 사사 건건'.split(' '),
)
const NON_MODIFIABLE_AFTER_GEU =
  /^(?:내가|나는|나도|우리|제가|저는|지금|일단|예를|그래서|그런데|근데|그리고|혹시|이제|약간|막|좀|참|원래|사실|어차피|아무튼|어쨌든|쓸데없는|의미없는|불필요한)/

/** "회의 아니 회의가 아니라 미팅" → "미팅" */
const REPAIR_WITH_ANIRA =
  /([가-힣A-Za-z0-9]{1,12})(?:이|가|은|는|을|를|도|로|에서|에)?\s+아니(?:아니)?\s+\1(?:이|가|은|는|을|를|도|로|에서|에)?\s+아니라\s+/g
/** "내일 아 아니 모레" → "모레" */
const REPAIR_WITH_INTERJECTION =
  /([가-힣A-Za-z0-9]{1,10})\s+(?:아\s+아니|어\s+아니|아니아니|아니\s+참|아니\s+잠깐만?)\s+/g
const FILLER_PAIR = /(?:^|(?<=\s))(?:어|음|흠|아|에)\s+(?:그|어|음|흠|아)(?=\s)/g
const FILLER = /(?:^|(?<=\s))(?:어+|음+|흠+|에+|저기)(?:[,.…]+)?(?=\s)/g
const LONE_AH = /(?<=[가-힣]\s)아(?=\s+[가-힣A-Za-z0-9])/g
const KOREAN_OR_ENGLISH = /^(?:ko|kor|korean|en|eng|english)(?![a-z])/i
/** Not the parts of "uh-huh" and "mm-hmm". */
const ENGLISH_FILLER = /(?<!\w-)\b(?:uh+|um+|erm+|hmm+)\b(?!-\w)[,.]?\s*/gi
const REPETITION = /(?:^|(?<=\s))([가-힣A-Za-z0-9]{1,10})\s+\1(?=\s|$|[,.?!])/g

const SPOKEN_FORMS: readonly (readonly [RegExp, string])[] = [
  [/예를\s*들자면은?/g, '예를 들어'],
  [/([가-힣]{0,12}(?:하|보|오|가|나|쓰|치|두|주|트|키|열|닫|되|이|있|없|같|싶|자)면)은(?=\s|$|[,.?!])/g, '$1'],
  [/([가-힣]{1,12})거든\s+요(?=\s|$|[,.?!])/g, '$1거든요'],
  [/(?:쓸데없는\s+의미\s*없는|의미\s*없는\s+쓸데없는)/g, '불필요한'],
  [/정리해\s*가지고\s+해\s*주는\s+거/g, '정리해 주는 기능'],
  [/그럼\s+(기능들?[도이은는을를]?)(?=\s+(?:좀|있었으면|있으면|있어|좋겠))/g, '그런 $1'],
  [/\bpc(?=(?:가|는|를|에|에서|로|라고|도|만|와|과|의|\s|$|[,.?!]))/gi, 'PC'],
  [/(?:^|(?<=\s))피씨(?=(?:가|는|를|에|에서|로|라고|도|만|와|과|의|\s|$|[,.?!]))/g, 'PC'],
]

/** 스시 (sushi) is how a recogniser hears "PC"; only the rest of the text can tell. */
const PC_CONTEXT = ['PC', '타이핑', '키보드', '영어로', '한글로', '컴퓨터']
const MISHEARD_PC = /스시(가|는|를|도|로|라고)(?=\s|$|[,.?!])/g
const REPEATED_TYPING = /([가-힣A-Za-z0-9]+라고)\s+([가-힣]+로\s+)?타이핑을?\s+했을\s+때\s+\1\s+타이핑하면/g
