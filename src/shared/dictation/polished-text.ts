import { splitSpokenSentences } from '../speech/sentences.ts'
import { withoutFrame } from './model-talk.ts'
import { withDigits } from './number-words.ts'
import { unquoted, withoutNewBold } from './requested-text.ts'
import { claimsTheSame, hasSameFractions } from './same-claim.ts'
import { compareUnits, hasForeignWords, isSameWording, isShouted, keysOf, lettersOf, unitsOf } from './same-words.ts'

/** Of the answer; the rest may be what its grammar needed. */
const LEAST_OWN = 0.65
const LEAST_OWN_OF_SENTENCE = 0.4
/** Of what was said; the rest may have been said twice, or in passing. */
const LEAST_KEPT = 0.5
/** So much in one piece is no correction any more, but left out or made up. */
const LONGEST_GAP = 3
/** Where a model stopped too early, the end is missing. */
const LONGEST_LAST_GAP = 2.5
const LONGEST_ADDITION = 5
/** Four characters are a phrase. */
const LONGEST_CHINESE_ADDITION = 2.5

/**
 * What a model made of a dictated text, freed of what it put around it. Null where it isn't that text any more: an
 * answer to it, a translation, something made up or left out, or its opposite.
 */
export function acceptPolished(said: string, answer: string): string | null {
  return unwrapped(said, answer).find((text) => isSameText(withoutAsides(said, text), text)) ?? null
}

function isSameText(said: string, text: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(text)) return false
  if (!hasSameFractions(said, text)) return false
  if (isSameWording(said, text)) return !isShouted(said, text)
  const [before, after] = [unitsOf(said), unitsOf(text)]
  if (after.length > before.length * 1.4 + 4) return false
  const [own, kept] = [keysOf(before), keysOf(after)]
  const added = compareUnits(after, own, lettersOf(said))
  if (
    added.share < LEAST_OWN ||
    added.longestGap > (isChinese(text) ? LONGEST_CHINESE_ADDITION : LONGEST_ADDITION) ||
    hasForeignWords(said, text) ||
    (countAccents(said) > 2 && countAccents(text) < countAccents(said) / 2)
  )
    return false
  const isMadeUp = (sentence: string) =>
    /\p{L}/u.test(sentence) && compareUnits(unitsOf(sentence), own).share < LEAST_OWN_OF_SENTENCE
  if (splitSpokenSentences(text).some(isMadeUp)) return false

  const { meant, takenBack, told } = withoutTakenBack(said)
  const lost = compareUnits(unitsOf(withoutWordsForSigns(meant, text)), kept, lettersOf(text))
  if (lost.share < LEAST_KEPT || lost.longestGap > LONGEST_GAP || lost.lastGap > LONGEST_LAST_GAP) return false
  const isStillThere = compareUnits(unitsOf(takenBack), kept).share > 0.7
  return claimsTheSame(said, { meant, denied: isStillThere ? told : meant }, text)
}

/** Weak models leave them out, which makes other words of the Vietnamese ones. */
const countAccents = (text: string) =>
  withDigits(text)
    .normalize('NFD')
    .match(/\p{Script=Latin}\p{M}/gu)?.length ?? 0

/** Signs that say what took words: "15h30" for "três e meia da tarde", "R$ 5,90", "25/12". */
const WORDS_FOR_SIGNS: readonly [sign: RegExp, words: RegExp][] = [
  [/%/, /(?<!\p{L})(?:por cento|phần trăm)(?!\p{L})|เปอร์เซ็นต์/giu],
  [/R\$|฿|\d ?[đ₫]/, /(?<!\p{L})(?:rea(?:l|is)(?: e)?|centavos?|đồng)(?!\p{L})|บาท/giu],
  [
    /(?<!\d)(?:1[3-9]|2[0-3])(?!\d)/,
    /(?<!\p{L})(?:d[ae] (?:tarde|noite)|chiều|tối)(?!\p{L})|(?:ตอน)?(?:บ่าย|เย็น)|โมง/giu,
  ],
  [/\d\/\d/, /(?<!\p{L})(?:(?:no )?dia|de \p{L}+o(?: de)?|ngày|tháng|năm)(?!\p{L})/giu],
]

const withoutWordsForSigns = (said: string, text: string) =>
  WORDS_FOR_SIGNS.reduce((left, [sign, words]) => (sign.test(text) ? left.replace(words, '') : left), said)

function isChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text) && !/[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)
}

/** Nobody takes back all of a long text, and "sorry" and "wait" are also said in earnest. */
function withoutTakenBack(said: string): { meant: string; takenBack: string; told: string } {
  const parts = said.split(TAKEN_BACK)
  // The "no" that takes something back denies nothing.
  const told = parts.join(' ')
  const last = parts.pop() ?? ''
  const words = parts.map((part) => part.trim().split(/\s+/))
  return {
    meant: [...words.flatMap((part) => part.slice(0, -MOST_TAKEN_BACK)), last].join(' '),
    takenBack: words.flatMap((part) => part.slice(-MOST_TAKEN_BACK)).join(' '),
    told,
  }
}

const MOST_TAKEN_BACK = 8

/** What people say while they look for their words. */
const ASIDES = new RegExp(
  `(?:(?<!\\p{L})(?:${[
    "what i(?:['’]m| am| wanted| want| mean)(?: trying)?(?: to say)? (?:is|was)(?: that)?|what['’]?s it called|what do you call it|how do i say this|let me (?:think|see)|let['’]?s see",
    'wie heißt das|wie soll ich sagen|comment dire|comment on dit|cómo se dice',
    'né|tipo assim|então,? tipo(?! de)|(?:é|ah|então|tipo|assim|sabe|olha(?: só)?)(?=,)|na verdade|deixa eu ver|(?:entendeu|sabe|tá)(?=\\?)',
    'как это сказать|э+(?:-э+)*м*|эм+|значит|как бы|это самое|так (?:сказать|скажем)|в общем-то|собственно(?: говоря)?|(?:грубо|честно|короче) говоря|понимаете|понимаешь|так вот',
    'ờ+m*|ừ+m+|à(?=,(?! không))|(?:thì|ý là)(?=[, ])|kiểu (?:như(?: là)?|là)|nói chung(?: là)?|thực ra(?: thì)?(?: là)?|ấy(?=[,.])',
    '(?:그러니까 )?(?:그게 )?뭐냐면|뭐라고? (?:그러지|해야 되나|하지)|뭐랄까',
  ].join('|')})(?!\\p{L})|${
    // Between words without blanks.
    'เอ่อ+|อืม+|คือว่า|แบบว่า|ประมาณว่า|ก็คือ(?:ว่า|แบบ)?|อะไรประมาณ(?:นี้|เนี้ย)|อะไรอย่างนี้|จริง ?ๆ ?แล้ว|อ่ะ|น่ะ|(?<!\\p{L})(?:คือ|แบบ)(?=\\s)'
  })[,.?!…]*`,
  'giu',
)

/** Some say the signs and lines that they want. */
const SPOKEN_SIGNS = new RegExp(
  `(?<!\\p{L})(?:${[
    '(?:open|close|end) (?:quotes?|quotation marks?|brackets?|parenthes[ie]s)|(?:question|exclamation) mark|(?:new|next) (?:line|paragraph)|full stop|(?:(?:new|next) )?bullet(?: point)?',
    'neue zeile|neuer absatz|anführungszeichen (?:auf|zu|unten|oben)|klammer (?:auf|zu)',
    "(?:ouvr|ferm)(?:ez|er?|ir) (?:les guillemets|la parenthèse)|points? (?:d['’](?:interrogation|exclamation)|de suspension|virgule|final)|deux[- ]points|(?:retour )?à la ligne|nouvelle ligne|nouveau paragraphe",
    '(?:abr|cerr|cierr)(?:ir|ar|[aeo]) (?:comillas|paréntesis)|punto (?:y aparte|y seguido|y coma|final)|dos puntos|(?:signo|puntos) de (?:interrogación|exclamación|admiración)|nueva línea',
    '(?:abr|fech)(?:ir|ar|[aeo]) (?:aspas|parênteses)|ponto (?:e vírgula|final|de (?:interrogação|exclamação))|dois pontos|nova linha|novo parágrafo',
    '(?:apr|chiud)(?:ire|[aeio]) (?:le )?(?:virgolette|parentesi)|punto (?:interrogativo|esclamativo|e virgola)|due punti|a capo|nuov[ao] (?:riga|paragrafo)',
    '(?:с новой|новая) стро[кч]\\p{L}+|новый абзац|(?:вопросительный|восклицательный) знак|(?:открыть|закрыть) (?:кавычки|скобки)',
    'xuống dòng|(?:mở|đóng) ngoặc(?: kép)?|dấu (?:phẩy|chấm(?: (?:hỏi|than))?|hai chấm)',
    '쉼표|마침표|물음표|느낌표|줄\\s?바꿈|새 (?:줄|문단)|(?:따옴표|괄호) (?:열고|닫고)',
  ].join('|')})(?!\\p{L})[,.?!…]*`,
  'giu',
)

/** A colon, or two points that somebody has won. */
const TWO_POINTS = /^(?:deux|dos|dois|due)[ -]/i

const IS_LIST = /^\s*(?:\d{1,2}[.)]|[-*•])\s/m
/** What begins an entry of a list for who speaks it. */
const SPOKEN_ENTRIES =
  /(?<!\p{L})(?:(?:number|point|nummer|punkt|numéro|número|numero) (?:\p{L}+|\d+)|(?:first|second|third|fourth|fifth|last)ly|(?:ers|zwei|drit|vier|fünf)tens|\p{L}+i[eè]mement|premièrement|(?:primer|segund|tercer|terceir|second|terz)[ao]|перв(?:ое|ый)|втор(?:ое|ой)|трет(?:ье|ий)|четв[её]рт(?:ое|ый)|пят(?:ое|ый)|во-(?:первых|вторых)|в-(?:третьих|четвёртых|пятых))(?!\p{L})[,.:]*/giu

function withoutAsides(said: string, text: string): string {
  const written = text.toLowerCase()
  const keepIfWritten = (aside: string) =>
    written.includes(aside.toLowerCase().replace(/[,.?!…:]+$/, '')) || (TWO_POINTS.test(aside) && !text.includes(':'))
      ? aside
      : ''
  const plain = said.replace(ASIDES, keepIfWritten).replace(SPOKEN_SIGNS, keepIfWritten)
  const left = IS_LIST.test(text) ? plain.replace(SPOKEN_ENTRIES, keepIfWritten) : plain
  return /\p{L}/u.test(left) ? left.trim() : said
}

/** After these a word, a number or half a sentence is rightly missing. */
const TAKEN_BACK =
  /\b(?:no wait|wait no|wait|no sorry|sorry|i mean|or rather|rather|actually|(?:scratch|strike|delete|scrap) that|make that|(?<=[,.] )corr[ei][cç]\p{L}+(?=[,.:])|my (?:mistake|bad)|w?hoops|oops|let me correct (?:that|myself)|(?<=,\s?(?:oh |or |ah )?)n(?:o|ão)(?=,\s)|nein|quatsch|vielmehr|ich mein(?:t?e)|besser gesagt|ich korrigiere|je veux dire|(?:ou|non) plutôt|efface ça|je me (?:trompe|corrige)|au temps pour moi|(?<=[\p{L}\d],?\s)(?:enfin )?non(?=(?: attend(?:s|ez))?,\s)|enfin|non(?=,?\s(?:à|au|plutôt|pardon|\p{L}+di(?!\p{L})|dimanche))|pardon|perdón|digo|mejor dicho|quiero decir|quer dizer|ou melhor|aliás|desculpa|anzi|v(?:oglio|olevo) dire)\b|(?<!\p{L})(?:아니|아니다|아니지|아니아니|정정|\S*아니라|нет|точнее|вернее|ой|то есть|à không)(?!\p{L})|말고|じゃなくて|ではなく|いや|不对|不是|不對|ไม่ใช่|เอ[้๊]ย/iu

// What models put around their answer

/** The answer without all that seems to be put around it, and with more and more of that. */
function unwrapped(said: string, answer: string): string[] {
  const plain = withoutFrame(said, withoutNewBold(said, answer))
  const own = keysOf(unitsOf(said))
  const isForeign = (text: string) => compareUnits(unitsOf(text), own).share < 0.5
  const paragraphs = plain.trim().split(/\n\s*\n/)
  const meant = paragraphs.filter((paragraph) => !isForeign(paragraph)).join('\n\n')
  return [withoutLeadIn(meant, isForeign), withoutLeadIn(plain, isForeign), meant, plain].map((text) =>
    unquoted(said, LISTED_ALONE.test(said) ? text : text.replace(LISTED_ALONE, '')),
  )
}

/** The mark of a list that has one entry. */
const LISTED_ALONE = /^[-*•]\s+(?!.*\n)/s

/** "Sure, here's the corrected text: …", in whatever language. */
function withoutLeadIn(text: string, isForeign: (text: string) => boolean): string {
  const [leadIn = ''] = /^[^\n:：]{1,100}[:：]\s*/.exec(text.trim()) ?? []
  return leadIn && isForeign(leadIn) ? text.trim().slice(leadIn.length) : text
}
