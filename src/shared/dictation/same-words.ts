import { editDistance, spellingDistance } from '../hangul/words.ts'
import { textLanguageOf } from '../language/text-language.ts'
import { withDigits } from './number-words.ts'
import { isNumberWord } from './spoken-numbers.ts'

export function isSameWording(one: string, other: string): boolean {
  return lettersOf(one) === lettersOf(other)
}

export function lettersOf(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '')
}

/** A word; or a character of a script that parts no words, or changes their ends, known by those beside it. */
interface Unit {
  keys: readonly string[]
  weight: number
}

const UNPARTED = '\\p{Script=Hangul}\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}ー'
const WORD = new RegExp(`[${UNPARTED}]\\p{M}*|(?:(?![${UNPARTED}])[\\p{L}\\p{M}])+`, 'gu')
const IS_UNPARTED = new RegExp(`^[${UNPARTED}]`, 'u')
/** Said in passing; whoever polishes leaves them out. */
const PASSING =
  /^(?:u[hm]+|hey|please|the(?:y|ir|re|m|se)|erm?|hmm+|oh|ah|well|like|just|you|know|mean|so|okay|ok|yeah|basically|actually|really|kind|sort|of|maybe|a|an|the|that|and|do|does|did|don|doesn|didn|is|isn|are|aren|am|was|were|be|been|have|has|hasn|haven|had|gonna|going|to|it|any\w*|ahm?|also|halt|eben|euh|ben|pues|eh|este|ne|ну|вот|общем|короче|слушаи|типа)$/

/** "Five percent" is 5%, and some say the marks of a sentence. */
const WRITTEN_AS_SIGN =
  /^(?:percent|prozent|kilos?|degrees?|grad|medi[oa]|mei[oa]|demie?|points?|period|comma|colon|hyphen|semicolon|exclamation|quote|unquote|paragraph|dollars?|euros?|pounds?|dash|underscore|uhr|viertel|halb|heures?|absatz|punkt|komma|doppelpunkt|bindestrich|gedankenstrich|(?:frage|ausrufe|anfuhrungs)zeichen|virgule|tiret|guillemets|paragraphe|punto|coma|guion|comillas|parrafo|ponto|virgula|aspas|paragrafo|feira|virgola|virgolette|запятая|точка|тире|двоеточие|кавычки|абзац|процент\p{L}*|градус\p{L}*|минус|номер|дробь|рубл\p{L}*|час(?:а|ов|ам)?|минут\p{L}?)$/u

const KOREAN_PASSING =
  /(?<!\p{L})(?:어+|음+|아|그|그니까|그러니까|그래서|근데|뭐|막|좀|저기|이제|혹시|진짜|있잖아요?|그거)(?!\p{L})/gu

export function unitsOf(text: string): Unit[] {
  const words =
    withDigits(text)
      .replace(/['’]\p{L}*/gu, '')
      .replace(KOREAN_PASSING, '')
      .match(WORD) ?? []
  return words.map((word, index) => {
    if (IS_UNPARTED.test(word)) {
      const keys = [`${words[index - 1]}${word}`, `${word}${words[index + 1]}`]
      return { keys, weight: isNumberWord(word) ? 0 : 0.65 }
    }
    const plain = word.normalize('NFD').replace(/\p{M}/gu, '')
    return { keys: wordKeys(plain), weight: weighsNothing(plain) ? 0 : plain.length > 3 ? 2 : 1 }
  })
}

function weighsNothing(word: string): boolean {
  return PASSING.test(word) || WRITTEN_AS_SIGN.test(word) || isNumberWord(word)
}

/** Two words share one where they differ in no more than their ends: "complained" and "complaining". */
function wordKeys(word: string): string[] {
  const shortest = Math.min(word.length, Math.max(4, word.length - 3))
  return Array.from({ length: word.length - shortest + 1 }, (_, more) => word.slice(0, shortest + more))
}

export function keysOf(units: readonly Unit[]): ReadonlySet<string> {
  return new Set(units.flatMap(({ keys }) => keys))
}

/**
 * How much of a text another one has, and the most that it lacks in one piece, and at the end. With the other's letters, words that
 * are written apart in one of them only count as the same: "type script".
 */
export function compareUnits(
  units: readonly Unit[],
  known: ReadonlySet<string>,
  letters = '',
): { share: number; longestGap: number; lastGap: number } {
  let all = 0
  let found = 0
  let gap = 0
  let longestGap = 0
  for (const { keys, weight } of units) {
    const isKnown = keys.some((key) => known.has(key)) || (weight === 2 && letters.includes(keys.at(-1) ?? ''))
    all += weight
    if (isKnown) found += weight
    if (weight > 0) gap = isKnown ? 0 : gap + weight
    longestGap = Math.max(longestGap, gap)
  }
  return { share: all === 0 ? 1 : found / all, longestGap, lastGap: gap }
}

/** What grammar asks for, or another spelling of a word that was said. */
const GRAMMAR =
  /^(?:went|gone|eaten|because|whether|going|there|their|these|those|this|that|than|then|them|they|have|having|been|being|would|will|could|should|were|with|from|into|about|around|which|what|when|where|while|since|until|otherwise|someone|anyone|everyone|anything|something|cannot|doesn|didn|haven|hasn|weren|wasn|aren|also|such|some|more|most|much|many|fewer|less|very|quot\w*|without|want|wants|number|please|used|using|here|feira)$/

/** "Held" for "moved", "tomatoes" for "potatoes": a word that nobody said, and that resembles none. */
export function hasForeignWords(said: string, text: string): boolean {
  const [before, after] = [said, text].map((of) => latinWords(withDigits(of))) as [string[], string[]]
  const isEnglish = textLanguageOf(said) === 'en'
  // Of other languages the words that grammar asks for aren't known here; "PC" and "GitHub" stand in Korean texts too.
  const most = isEnglish ? before.length / 50 : before.length < 3 ? 2 : before.length / 8
  const [known, kept] = [new Set(before.flatMap(wordKeys)), new Set(after.flatMap(wordKeys))]
  const isIn = (keys: Set<string>) => (word: string) => wordKeys(word).some((key) => keys.has(key))
  const lost = [...new Set(before)].filter((word) => !isIn(kept)(word))
  const joined = before.join('')
  const foreign = after.filter(
    (word) =>
      word.length > 3 &&
      !isIn(known)(word) &&
      !GRAMMAR.test(word) &&
      !isNumberWord(word) &&
      !joined.includes(word) &&
      !(word.length > 7 && joined.includes(word.slice(0, -2))) &&
      !lost.some((other) => (isEnglish ? resembles(word, other) : editDistance(word, other) <= 2)),
  )
  return foreign.length > most || hasForeignKorean(said, text) || isShouted(said, text)
}

/** "Happy Birthday Hope You Have": weak models write sentences like titles. German writes so many words large. */
export function isShouted(said: string, text: string): boolean {
  const countLarge = (of: string) => of.match(/(?<=[\p{L},] )\p{Lu}\p{L}+/gu)?.length ?? 0
  const words = latinWords(text).length
  return words > 3 && textLanguageOf(said) !== 'de' && countLarge(text) - countLarge(said) > 1 + words / 4
}

export function latinWords(text: string): string[] {
  return (
    text
      .toLowerCase()
      .replace(/['’]\p{L}*/gu, '')
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .match(/\p{Script=Latin}+/gu) ?? []
  )
}

function resembles(word: string, other: string): boolean {
  return word[0] === other[0] && Math.abs(word.length - other.length) < 4
}

/** What Korean sentences get when they are written better, beside the words said. */
const KOREAN_GRAMMAR =
  /^(?:않|못|했|하였|해야|됐|되었|사용|필요|불필요|때문|하지만|그리고|그런데|그래서|따라서|그러나|경우|정도|관련|예정|참석|진행|확인|말씀|부탁|합니다|입니다|됩니다|있습니다|없습니다|것|수)/

/** The last syllables of sentences. */
const KOREAN_ENDS = '다요죠어아여지네까니자래해고군봐줘와라냐게걸음함됨임데서면며든나야대돼마소오까'

function hasForeignKorean(said: string, text: string): boolean {
  const words = (of: string) => of.match(/[가-힣]{3,}/g) ?? []
  const plain = said.replace(/\s/g, '')
  const saidWords = new Set(said.match(/[가-힣]{2,}/g))
  const isKnown = (word: string) =>
    KOREAN_GRAMMAR.test(word) ||
    Array.from(word).every(isNumberWord) ||
    [0, 1].some((at) => plain.includes(word.slice(at, at + 2))) ||
    [...saidWords].some((other) => spellingDistance(word, other) <= word.length * 1.2)
  const [end = ''] = /[가-힣](?=[^\p{L}]*$)/u.exec(text) ?? []
  // A sentence that breaks off, as in "받았" and "확인해 보시고 연락".
  const isCutOff =
    end !== '' &&
    (!KOREAN_ENDS.includes(end) || /[해돼어아]야[^\p{L}]*$/u.test(text)) &&
    !new RegExp(`${end}[^\\p{L}]*$`, 'u').test(said)
  const hasOtherScript =
    /[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text) && !/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(said)
  return isCutOff || hasOtherScript || words(text).some((word) => !isKnown(word))
}
