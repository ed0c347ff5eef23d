import { wordList } from '../correction/word-list.ts'
import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'

const ENDS_WORD = /(?:[\p{L}\p{M}\p{N}%)\]”’]|\d\s?[\p{Sc}°]|\p{Extended_Pictographic}\uFE0F?)$/u
/** "l’" and "all’" go on without a blank. A quotation may end so too: ‘that’s all’. */
const ENDS_ELIDED = /(?<!\p{L})(?:[cdjlmnst]|\p{L}*qu|un|\p{L}*[aeu]ll)’$/iu
const ENDS_PHRASE = /[.,!?;:…]$/u
/** “ ends a quotation in German and begins one in English; » does it the other way round in German books. */
export const ENDS_QUOTATION =
  /(?:„[^„“”]*“|(?<![\p{L}\p{N}.!?…])«[^«»]*»|(?<![\p{L}\p{N}.,!?…])(["'])(?:(?!\1).|(?<=\p{L})\1(?=\p{L}))+\1)$/u
const IN_GERMAN_QUOTATION = /„[^„“”]*$/u
/** Straight marks look alike at both ends, and like the apostrophe within a word. */
const IN_PLAIN_QUOTATION = /(?<![\p{L}\p{N}.,!?…])(["'])(?:(?!\1).|(?<=\p{L})\1(?=\p{L}))*$/u
const BEGINS_WORD = /^[\p{L}\p{N}\p{Sc}\p{Extended_Pictographic}"'(“‘„«¿¡§#]/u
const UNSPACED = new RegExp(`[${UNSPACED_SCRIPTS}]`, 'u')
/** These have blanks between their sentences, and around numbers and foreign words. */
const SPACED_SENTENCES = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u
/** Of the word before. "이" and "가" are missing: they begin sentences as well. */
const KOREAN_ENDING =
  /^(?:[은는을를에의와과도만로께]|으로|에서|에게|한테|께서|부터|까지|마다|처럼|보다|하고|이?랑|이?라고|입니다|이에요|예요|합니다|했습니다|해요|했어요)(?!\p{sc=Hangul})/u

/** After a greeting's comma some languages go on small in the next line. */
const MAY_BEGIN_SENTENCE = /(?:^|[.!?…]["”’)]?|[^\s,]\s*\n)\s*$/u
/** Recognisers begin short ones small now and then: "agenda for Thursday." Names such as "iPhone" stay. */
const SMALL_SENTENCE = /^[\p{sc=Latin}\p{sc=Cyrillic}](?=\p{Ll}*[\s,].*[.!?…]$)/su
/** A term that somebody looked for, as "deadline." in a Korean letter, and no sentence. */
const SMALL_WORD = /^(\p{Ll}[\p{L}-]*)\.$/u

/** "Sehr geehrte Frau Dr. Schäfer,": a German letter goes on small in the next line. */
const GERMAN_GREETING = /(?:^|\n)[^\S\n]*(?:sehr geehrte|liebe|hallo|guten (?:tag|morgen|abend))[^\n!?]*,\s*\n\s*$/iu

const AMID_SENTENCE = /(?:[\p{L}\p{M}\p{N},;]|\p{L}['’])[^\S\n]*$/u
/** Recognisers begin everything with a capital. These are neither names nor nouns, nor "Sie" or "Вы" to somebody. */
const ALWAYS_SMALL = wordList(
  `and but or because that which who when while where if than then to of from with for about until we you he she they
  it this these those there their our your my is are was were have has had can could should would not
  und aber oder denn dass weil wenn ob als wie wo wer was wann warum damit obwohl bevor nachdem mit von zu für auf aus
  bei nach ohne wir ich du er es mich mir uns sich der die das den dem ein eine einen einem einer nicht auch noch schon
  nur ist sind hat haben wird werden kann können soll muss
  im am zum zur vom beim seit wegen gemäß unser unsere vielen danke bitte gern gerne leider anbei hiermit heute gestern
  y pero porque que cuando donde si con sin para por en yo nosotros se me te lo es son está están también ya
  et mais ou où donc car qui quand comme pour avec sans dans sur chez nous vous il ils elles on je tu ce cette ces est
  sont pas aussi e mas quando onde com sem em não eu você ele nós eles elas é são estão também já
  и а но или что чтобы потому если когда где как кто с без для от до на в по к у я ты он она мы они это не уже тоже
  và nhưng hoặc vì nếu khi là thì mà để với của cho từ trong tôi bạn họ nó này đó không đã đang sẽ cũng rất`,
)

/** These begin names too, but then a capital follows: "Le Monde", "Los Angeles". */
const SMALL_BEFORE_SMALL = wordList(
  `the a an in on at by as so no yes all some maybe please thanks today tomorrow yesterday
  le la les un une des du de au aux à en y si ne se que elle elles mon ma mes ta tes son sa ses notre nos votre vos leur
  leurs cet cela ça oui non merci tout tous demain hier après avant depuis pendant selon
  el los las una unos unas al su sus tu tus mi mis ella ellas este esta esto ese esa eso hay muy más como sí gracias
  mañana hoy ayer desde hasta según después antes
  o os as um uma uns umas ao seu sua meu minha isso isto ela elas muito mais hoje ontem amanhã obrigado obrigada por até
  в во о об со из за при`,
)
/** "C'est", "Qu'il", but "L'Oréal". */
const ELIDED_BEFORE_SMALL = /^(?:[CDJLMNST]|(?:Jus|Lors|Puis|Quoi)?[Qq]u)['’](?=\p{Ll})/u

/** The rest of a sentence. Names such as "iPhone" may begin one. */
const GOES_ON = /^[^\S\n]*(?:\p{Ll}+(?!\p{L})|[,;:.!?…)])/u
const FULL_STOP = /(?<!\.)\.$/
const ONE_SENTENCE = /^(?!.*[.!?…。！？]\s*\S)(.*)[.。]$/su

export interface TextAround {
  before: string
  after: string
  /** For a name, a title or what to search for, which end without a full stop. */
  isShort?: boolean
}

/** Of somebody who is typing on. */
export const BETWEEN_WORDS: TextAround = { before: 'a ', after: 'A' }

/** A dictated text as it is written between what stands around the caret: with blanks, unless there are some. */
export function joinedTo({ before, after, isShort }: TextAround, dictated: string): string {
  let text = dictated.replace(isShort ? ONE_SENTENCE : SMALL_WORD, '$1')
  if (MAY_BEGIN_SENTENCE.test(before)) text = text.replace(SMALL_SENTENCE, (letter) => letter.toUpperCase())
  else {
    if (GOES_ON.test(after)) text = text.replace(FULL_STOP, '')
    if (AMID_SENTENCE.test(before) || GERMAN_GREETING.test(before)) text = asAmidSentence(text)
  }
  const isWithinSentence = SPACED_SENTENCES.test(after.slice(0, 1))
  return `${blankBetween(before, text, isWithinSentence)}${text}${blankBetween(before + text, after, isWithinSentence)}`
}

function asAmidSentence(text: string): string {
  if (ELIDED_BEFORE_SMALL.test(text)) return text.slice(0, 1).toLowerCase() + text.slice(1)
  return text.replace(/^\p{Lu}\p{Ll}*(?![\p{L}\p{N}-])/u, (word) => {
    const small = word.toLowerCase()
    const isSmall =
      ALWAYS_SMALL.has(small) || (SMALL_BEFORE_SMALL.has(small) && /^ \p{Ll}/u.test(text.slice(word.length)))
    return isSmall ? small : word
  })
}

function blankBetween(left: string, right: string, isWithinSentence: boolean): string {
  const endsQuotation = right.startsWith('“')
    ? IN_GERMAN_QUOTATION.test(left)
    : IN_PLAIN_QUOTATION.exec(left)?.[1] === right.slice(0, 1)
  const begins = BEGINS_WORD.test(right) && !endsQuotation
  const isElided = ENDS_ELIDED.test(left) && !left.includes('‘')
  const isApart = !begins || isElided || ![ENDS_PHRASE, ENDS_WORD, ENDS_QUOTATION].some((end) => end.test(left))
  const neighbours = [left.slice(-1), right.slice(0, 1)]
  const mayBeSpaced = neighbours.some((each) => SPACED_SENTENCES.test(each))
  const isOneWord = mayBeSpaced
    ? isWithinSentence && neighbours.every((each) => SPACED_SENTENCES.test(each))
    : neighbours.some((each) => UNSPACED.test(each))
  return isApart || isOneWord || KOREAN_ENDING.test(right) ? '' : ' '
}
