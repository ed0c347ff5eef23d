import { detectSentenceRegister } from '../typing/text/writing-context.ts'
import { isNumberWord, numbersIn, numbersMissing } from './spoken-numbers.ts'

/** Of the answer; the rest may be what its grammar needed. */
const LEAST_OWN = 0.65
const LEAST_OWN_OF_SENTENCE = 0.4
/** Of what was said; the rest may have been said twice, or in passing. */
const LEAST_KEPT = 0.5
/** So much in one piece is no correction any more, but left out or made up. */
const LONGEST_GAP = 8
const LONGEST_ADDITION = 5

/**
 * What a model made of a dictated text, freed of what it put around it. Null where it isn't that text any more: an
 * answer to it, a translation, something made up or left out, or its opposite.
 */
export function acceptPolished(said: string, answer: string): string | null {
  return unwrapped(said, answer).find((text) => isSameText(said, text)) ?? null
}

/** The answer without a lead-in and quotes, for texts that a model may well write anew. */
export function withoutWrapping(source: string, answer: string): string {
  const texts = unwrapped(source, answer)
  const before = unitsOf(source)
  const isOwn = (text: string) => text !== '' && compare(unitsOf(text), before).share >= 0.5
  return texts.find(isOwn) ?? texts.at(-1) ?? ''
}

export function isSameWording(one: string, other: string): boolean {
  return lettersOf(one) === lettersOf(other)
}

function isSameText(said: string, text: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(text)) return false
  if (isSameWording(said, text)) return true
  const after = unitsOf(text)
  const added = compare(after, unitsOf(said))
  if (added.share < LEAST_OWN || added.longestGap > LONGEST_ADDITION || hasForeignWords(said, text)) return false
  if (sentencesOf(text).some((sentence) => compare(unitsOf(sentence), unitsOf(said)).share < LEAST_OWN_OF_SENTENCE))
    return false
  const meant = said.split(TAKEN_BACK).at(-1) ?? said
  const takenBack = said.slice(0, said.length - meant.length)
  const isAllThere = compare(unitsOf(takenBack), after).share > 0.7
  const kept = compare(unitsOf(meant), after)
  if (kept.share < LEAST_KEPT || kept.longestGap > LONGEST_GAP) return false
  return (
    hasSameNumbers(said, meant, text) && isSameClaim(said, isAllThere ? said : meant, text) && speaksAlike(said, text)
  )
}

/** After these a word, a number or half a sentence is rightly missing. */
const TAKEN_BACK =
  /\b(?:no wait|wait no|wait|no sorry|sorry|i mean|or rather|rather|actually|scratch that|make that|nein|quatsch|vielmehr|enfin|non|pardon|perdón|digo|mejor dicho|quer dizer|aliás|desculpa)\b|(?<!\p{L})(?:아니|아니다|아니지|아니아니|정정|\S*아니라)(?!\p{L})|말고|じゃなくて|ではなく|いや|不对|不是|不對|нет|точнее|вернее|à không|ไม่ใช่/iu

function lettersOf(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '')
}

// What models put around their answer

/** The answer without all that seems to be put around it, and with more and more of that. */
function unwrapped(said: string, answer: string): string[] {
  const plain = said.includes('**') ? answer : answer.replace(/\*\*([^*\n]+)\*\*/g, '$1')
  const before = unitsOf(said)
  const isForeign = (text: string) => compare(unitsOf(text), before).share < 0.5
  const paragraphs = plain.trim().split(/\n\s*\n/)
  const own = paragraphs.filter((paragraph) => !isForeign(paragraph)).join('\n\n')
  return [withoutLeadIn(own, isForeign), withoutLeadIn(plain, isForeign), own, plain].map((text) =>
    unquoted(said, text),
  )
}

/** "Sure, here's the corrected text: …", in whatever language. */
function withoutLeadIn(text: string, isForeign: (text: string) => boolean): string {
  const [leadIn = ''] = /^[^\n:：]{1,100}[:：]\s*/.exec(text.trim()) ?? []
  return leadIn && isForeign(leadIn) ? text.trim().slice(leadIn.length) : text
}

const QUOTED =
  /^(?:"([^"]+)"(?:\s[^"]{0,40})?|“([^”]+)”|'([^\n]+)'|‘([^’]+)’|「([^」]+)」|«([^»]+)»|„([^“”]+)[“”]|```\w*\n([\s\S]+?)\n?```)$/

function unquoted(said: string, text: string): string {
  // One quote alone belongs to something that was cut off or taken off.
  const trimmed = /^[^"]*"[^"]*$/.test(text) && !said.includes('"') ? text.replace('"', '').trim() : text.trim()
  const inner = QUOTED.exec(trimmed)?.slice(1).find(Boolean)
  return inner && !QUOTED.test(said.trim()) ? inner.trim() : trimmed
}

// Words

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
  /^(?:u[hm]+|hey|please|the(?:y|ir|re|m|se)|erm?|hmm+|oh|ah|well|like|just|you|know|mean|so|okay|ok|yeah|basically|actually|really|kind|sort|of|maybe|a|an|the|that|and|do|does|did|don|doesn|didn|is|isn|are|aren|am|was|were|be|been|have|has|hasn|haven|had|gonna|going|to|it|any\w*|ahm?|also|halt|eben|euh|ben|pues|eh|este|ne|ну|вот|общем)$/

function unitsOf(text: string): Unit[] {
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/['’]\p{L}*/gu, '')
      .match(WORD) ?? []
  return words.map((word, index) => {
    if (IS_UNPARTED.test(word)) {
      const keys = [`${words[index - 1]}${word}`, `${word}${words[index + 1]}`]
      return { keys, weight: isNumberWord(word) ? 0 : 1 }
    }
    const plain = word.normalize('NFD').replace(/\p{M}/gu, '')
    return {
      keys: [plain.slice(0, 4)],
      weight: PASSING.test(plain) || isNumberWord(plain) ? 0 : plain.length > 3 ? 2 : 1,
    }
  })
}

/** How much of a text another one has, and the most that it lacks in one piece. */
function compare(units: readonly Unit[], among: readonly Unit[]): { share: number; longestGap: number } {
  const known = new Set(among.flatMap(({ keys }) => keys))
  let all = 0
  let found = 0
  let gap = 0
  let longestGap = 0
  for (const { keys, weight } of units) {
    const isKnown = keys.some((key) => known.has(key))
    all += weight
    if (isKnown) found += weight
    if (weight > 0) gap = isKnown ? 0 : gap + weight
    longestGap = Math.max(longestGap, gap)
  }
  return { share: all === 0 ? 1 : found / all, longestGap }
}

function sentencesOf(text: string): string[] {
  return text.split(/(?<=[.!?。？！])\s+|\n+/).filter((sentence) => /\p{L}/u.test(sentence))
}

/** What grammar asks for, or another spelling of a word that was said. */
const GRAMMAR =
  /^(?:because|whether|going|there|their|these|those|this|that|than|then|them|they|have|having|been|being|would|will|could|should|were|with|from|into|about|around|which|what|when|where|while|since|until|otherwise|someone|anyone|everyone|anything|something|cannot|doesn|didn|haven|hasn|weren|wasn|aren|also|such|some|more|most|much|many|very|quot\w*|without|want|wants|number|please|used|using|here)$/

/** "Held" for "moved", "tomatoes" for "potatoes": a word that nobody said, and that resembles none. */
function hasForeignWords(said: string, text: string): boolean {
  const before = latinWords(said)
  const known = new Set(before.map((word) => word.slice(0, 4)))
  const lost = before.filter((word) => !latinWords(text).some((other) => other.slice(0, 4) === word.slice(0, 4)))
  const foreign = latinWords(text).filter(
    (word) =>
      word.length > 3 &&
      !known.has(word.slice(0, 4)) &&
      !GRAMMAR.test(word) &&
      !isNumberWord(word) &&
      !before.join('').includes(word) &&
      !lost.some((other) => resembles(word, other)),
  )
  // Of other languages the words that grammar asks for aren't known here.
  const isEnglish = /\b(?:the|and|is|to|i|you|a|it|my|for)\b/i.test(said)
  return (
    foreign.length > (isEnglish ? 0 : 1 + before.length / 10) ||
    DATES.some((date) => text.toLowerCase().includes(date) && !said.toLowerCase().includes(date))
  )
}

function latinWords(text: string): string[] {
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

/** Weekdays, which are as easily mistaken as numbers and as bad. */
const DATES = ['en', 'ko', 'ja', 'zh', 'de', 'fr', 'es', 'pt', 'ru', 'vi', 'th'].flatMap((language) => {
  const format = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
  return Array.from({ length: 7 }, (_, day) => format.format(day * 86_400_000).toLowerCase())
})

// What a text claims

const HALF_OF_DAY =
  /\d\s?[ap]\.?m\b|\b(?:[ap]\.?m|morning|afternoon|evening|night|noon|tonight)\b|오전|오후|아침|저녁|밤/i

function hasSameNumbers(said: string, meant: string, text: string): boolean {
  const [before, after] = [numbersIn(said), numbersIn(text)]
  if (numbersMissing(numbersIn(meant), after).length > 0) return false
  const isReadable = /[\p{Script=Hangul}\p{Script=Han}]|\b(?:the|and|is|to|i|you)\b/iu.test(said)
  if (HALF_OF_DAY.test(text) && !HALF_OF_DAY.test(said)) return false
  const added = numbersMissing(after, before)
  // Number words of other languages aren't known here; a digit may stand for one of them.
  return isReadable ? added.length === 0 : added.length <= before.length + 2
}

/** What turns a sentence into its opposite. "No" that only begins one doesn't. */
const NEGATION = new RegExp(
  [
    String.raw`(?<!\p{L})(?:not|never|none|nobody|nothing|nowhere|neither|without|cannot|out of|unable|impossible|un\w{6,}|ain|(?:do|does|did|is|are|was|were|has|have|had|ca|wo|could|would|should|must|need)n['’]?t)(?!\p{L})`,
    String.raw`(?<!\b(?:yeah|oh)\s)(?<!\p{L})no(?=\s\p{L})(?!\s(?:i|i['’]m|we|you|that|that['’]s|it|it['’]s|he|she|they|the|this|thanks?|problem|worries|wait|sorry|but|and|no)(?!\p{L}))`,
    String.raw`(?<!\p{L})(?:nichts?|kein\p{L}*|nie|niemand|ohne|pas|jamais|rien|aucune?|n[aã]o|nunca|nada|nadie|ninguém|sin|sem|jamás|не|нет|ни\p{L}*|без|không|chưa|chẳng|đừng)(?!\p{L})`,
    String.raw`(?<!\p{L})(?:안|못)(?=\s|하|해|했|돼|됐|되|됩|먹|가|갔|와|왔|봤|받|줘|좋)|않|못하|못했|못해|못할|못합|없|아닙|아니(?=에요|예요|야|라|고|다|었|지)|아닌|불가능|불필요`,
    'ない|ません|なく|なかった|不|没|沒|未|无|無|ไม่',
  ].join('|'),
  'giu',
)

function isSameClaim(said: string, meant: string, text: string): boolean {
  const [most, least, count] = [said, meant, text].map(countNegations) as [number, number, number]
  return count >= least && count <= most
}

/** "He don't know nothing" denies once, and so does what was said twice. */
function countNegations(text: string): number {
  const once = text.toLowerCase().replace(/(?<!\p{L})(\p{L}[\p{L}'’ ]{2,30}) \1(?!\p{L})/gu, '$1')
  return (
    once
      .replace(
        /(n['’]?t|not|never|ain['’]?t|ne) (\S+ ){1,2}(?:no|nothing|nobody|none|never|pas|rien|jamais)(?!\p{L})/gu,
        '$1 $2',
      )
      .match(NEGATION)?.length ?? 0
  )
}

const FIRST_PERSON =
  /^(?:i|me|my|mine|we|us|our|ours|ich|mich|mir|mein\w*|wir|uns|unser\w*|je|j|moi|mon|nous|notre|nos|yo|mi|nosotros|eu|meu|minha|nós|я|меня|мне|мной|мой|моя|мы|нас|нам|tôi|mình)$/
const SECOND_PERSON =
  /^(?:you|your|yours|dich|dir|dein\w*|ihnen|vous|votre|vos|toi|usted|ustedes|você|vocês|ты|тебя|тебе|вы|вас|вам|ваш\p{L}*|bạn)$/u
const IN_PASSING = /\b(?:you know|i mean|i guess|if you will)\b/g
/** How answers begin, and letters. */
const REPLIES =
  /^[^\p{L}\p{N}]*(?:(yes|no|sure|certainly|of course|hi|hello|dear|thank you|sorry|i'm sorry|ja|nein|natürlich|gerne|hallo|liebe\w*|oui|non|bien sûr|bonjour|sí|claro|hola|sim|да|нет|конечно|здравствуйте|네|예|물론|안녕하세요|죄송합니다|はい|いいえ|もちろん|好的|是的|当然|您好|你好))(?!\p{L})/iu
const ASKS =
  /[?？؟]|^[^\p{L}\p{N}]*(?:(?:hey|hi|so|and|okay|ok|um|well)[^\p{L}\p{N}]+)*(?:is|are|am|was|were|do|does|did|can|could|will|would|have|has|should|may|(?:what|when|where|who|whose|why|how|which)(?!\s(?:i|we|you|he|she|they|it)\s)|wie|was|wann|wo|wer|warum|welche\w*|kannst|können|quelle?s?|quand|où|comment|pourquoi|est-ce|qué|cuál|cuándo|dónde|cómo|когда|где|как|почему)(?![\p{L}'’])|(?:나요|까요?|는지요?|은가요|는가요|인가요|을래요?|갈래요?|어때요?|ですか|ますか|ませんか|吗|嗎|呢)[^\p{L}\p{N}]*$/iu

/** Who speaks to whom, whether it asks or tells, and how politely. */
function speaksAlike(said: string, text: string): boolean {
  const reply = REPLIES.exec(text)?.[1]?.toLowerCase()
  if (reply && !said.toLowerCase().includes(reply.replace(/^i['’]m /, ''))) return false
  if (ASKS.test(said) && !/[?？؟]/.test(text) && !beginsAndEndsAlike(said, text)) return false
  return isWithin(personsIn(text), personsIn(said)) && isAsPolite(said, text) && keepsOpening(said, text)
}

function beginsAndEndsAlike(said: string, text: string): boolean {
  const [before, after] = [lettersOf(said), lettersOf(text)]
  return before.slice(0, 4) === after.slice(0, 4) && before.slice(-2) === after.slice(-2)
}

function personsIn(text: string): number[] {
  const words =
    text
      .toLowerCase()
      .replace(IN_PASSING, ' ')
      .match(/[\p{L}\p{M}]+/gu) ?? []
  return words.flatMap((word) => (FIRST_PERSON.test(word) ? [1] : SECOND_PERSON.test(word) ? [2] : []))
}

function isWithin(part: readonly number[], whole: readonly number[]): boolean {
  let at = 0
  for (const item of whole) if (item === part[at]) at += 1
  return at === part.length
}

function isAsPolite(said: string, text: string): boolean {
  const [before, after] = [said, text].map((each) => POLITE[detectSentenceRegister(each) ?? ''])
  return before === undefined || after === undefined || before === after
}

const POLITE: Record<string, boolean> = { formal: true, polite: true, plain: false, casual: false }

/** "Send it" is an order, "It was sent" a claim: the word that begins a sentence says what kind it is. */
function keepsOpening(said: string, text: string): boolean {
  const [opening] = unitsOf(said.replace(INTERJECTIONS, ''))
  if (opening?.weight !== 2) return true
  return unitsOf(text).some(({ keys }) => keys[0] === opening.keys[0])
}

const INTERJECTIONS =
  /^(?:[^\p{L}\p{N}]*(?:u[hm]+|erm?|so|well|okay|ok|hey|oh|yeah|basically|actually|please|like|ähm?|also|euh|ben|alors|donc|pues|bueno|este|eh|bom|então|ну|вот)(?![\p{L}'’]))+/iu
