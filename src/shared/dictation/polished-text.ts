import { claimsTheSame } from './same-claim.ts'
import { compareUnits, hasForeignWords, isSameWording, isShouted, keysOf, lettersOf, unitsOf } from './same-words.ts'

/** Of the answer; the rest may be what its grammar needed. */
const LEAST_OWN = 0.65
const LEAST_OWN_OF_SENTENCE = 0.4
/** Of what was said; the rest may have been said twice, or in passing. */
const LEAST_KEPT = 0.5
/** So much in one piece is no correction any more, but left out or made up. */
const LONGEST_GAP = 3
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

/**
 * The answer without a lead-in, quotes and what the model adds about it, for texts that it may well write anew. Only what
 * is known to be said around a text goes: any other paragraph may be the user's own in new words.
 */
export function withoutWrapping(source: string, answer: string): string {
  return withoutFrame(source, source.includes('**') ? answer : answer.replace(/\*\*([^*\n]+)\*\*/g, '$1'))
}

function withoutFrame(source: string, answer: string): string {
  const text = LEAD_IN.test(source.trim()) ? answer.trim() : answer.trim().replace(LEAD_IN, '')
  const [comment = ''] = COMMENT.exec(text) ?? []
  return unquoted(
    source,
    comment && !COMMENT.test(`\n\n${source.split(/\n\s*\n/).at(-1)}`) ? text.slice(0, -comment.length) : text,
  )
}

const LEAD_IN =
  /^(?:(?:sure|certainly|of course|absolutely|okay|물론(?:입니다|이죠)?|네|natürlich|gerne?|bien sûr|claro)[!,.]?\s*)?(?:here(?:['’]s| is| are)|다음은|아래는|여기|hier ist|voici|aquí (?:está|tienes)|aqui está|вот|以下は|以下是|こちらが)(?=[^\n:：]*(?:translat|version|text|paragraph|sentence|rewrit|summary|correct|revis|번역|버전|요약|수정|다듬|줄인|übersetz|fassung|traduc|versi|versão|перевод|вариант|訳|要約|修正))[^\n:：]{0,80}[:：]\s*/iu
const COMMENT =
  /\n\s*\n\(?(?:let me know if you(?:['’]d| would) like (?:me|any|a|further)\b|i hope this helps|feel free to (?:adjust|modify|change|ask)|would you like me to|note: i\b|i (?:removed|changed|shortened|corrected)|추가로 (?:수정|필요)|더 (?:수정|필요)|도움이 되)[^\n]*$/iu

/**
 * The text that an instruction asked for, without what the model says around it. Null where it only refuses, or says
 * the instruction again.
 */
export function requestedText(source: string, instruction: string, answer: string): string | null {
  const text = withoutFrame(source, answer)
  const [asked, written] = [lettersOf(instruction).slice(0, LETTERS_OF_ECHO), lettersOf(text)]
  const isEcho = asked.length === LETTERS_OF_ECHO && written.startsWith(asked)
  // Some instructions say what to answer where there is nothing to do.
  return !text || isEcho || isRefusal(`${source}\n${instruction}`, text) ? null : text
}

const LETTERS_OF_ECHO = 16

/** "I can't assist with that" and "Please provide the text" are no texts that anybody asked for. */
export function isRefusal(source: string, answer: string): boolean {
  return answer.length < 400 && REFUSAL.test(answer) && !REFUSAL.test(source)
}

const REFUSAL =
  /\b(?:can['’]?t|cannot|unable to|not able to) (?:assist|help|comply) with (?:that|this)\b|\bas an ai(?:,| (?:language )?model\b| assistant\b)|^(?:(?:sure|okay|of course)[!,.]? )?(?:please|could you(?: please)?) (?:provide|share|paste) (?:me with )?(?:the|your) (?:text|paragraph|sentence)\b|(?:번역|요약|수정|교정|변환)할 (?:텍스트|글|내용|문장)|^죄송하지만.*(?:요청|도와)|AI (?:언어 )?모델(?:로서|이라)/iu

function isSameText(said: string, text: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(text)) return false
  if (isSameWording(said, text)) return !isShouted(said, text)
  const [before, after] = [unitsOf(said), unitsOf(text)]
  if (after.length > before.length * 1.4 + 4) return false
  const [own, kept] = [keysOf(before), keysOf(after)]
  const added = compareUnits(after, own, lettersOf(said))
  if (
    added.share < LEAST_OWN ||
    added.longestGap > (isChinese(text) ? LONGEST_CHINESE_ADDITION : LONGEST_ADDITION) ||
    hasForeignWords(said, text)
  )
    return false
  const isMadeUp = (sentence: string) => compareUnits(unitsOf(sentence), own).share < LEAST_OWN_OF_SENTENCE
  if (sentencesOf(text).some(isMadeUp)) return false

  const { meant, takenBack } = withoutTakenBack(said)
  const lost = compareUnits(unitsOf(meant), kept, lettersOf(text))
  if (lost.share < LEAST_KEPT || lost.longestGap > LONGEST_GAP) return false
  const isStillThere = compareUnits(unitsOf(takenBack), kept).share > 0.7
  return claimsTheSame(said, { meant, denied: isStillThere ? said : meant }, text)
}

function isChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text) && !/[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)
}

function sentencesOf(text: string): string[] {
  return text.split(/(?<=[.!?。？！])\s+|\n+/).filter((sentence) => /\p{L}/u.test(sentence))
}

/** Nobody takes back all of a long text, and "sorry" and "wait" are also said in earnest. */
function withoutTakenBack(said: string): { meant: string; takenBack: string } {
  const parts = said.split(TAKEN_BACK)
  const last = parts.pop() ?? ''
  const words = parts.map((part) => part.trim().split(/\s+/))
  return {
    meant: [...words.flatMap((part) => part.slice(0, -MOST_TAKEN_BACK)), last].join(' '),
    takenBack: words.flatMap((part) => part.slice(-MOST_TAKEN_BACK)).join(' '),
  }
}

const MOST_TAKEN_BACK = 8

/** What people say while they look for their words. */
const ASIDES =
  /(?<!\p{L})(?:what i(?:['’]m| am| wanted| want| mean)(?: trying)?(?: to say)? (?:is|was)(?: that)?|what['’]?s it called|what do you call it|how do i say this|let me (?:think|see)|let['’]?s see|wie heißt das|wie soll ich sagen|comment dire|comment on dit|cómo se dice|né|tipo assim|как это сказать|(?:그러니까 )?(?:그게 )?뭐냐면|뭐라고? (?:그러지|해야 되나|하지)|뭐랄까)(?!\p{L})[,.?!…]*/giu

function withoutAsides(said: string, text: string): string {
  const written = text.toLowerCase()
  const left = said.replace(ASIDES, (aside) =>
    written.includes(aside.toLowerCase().replace(/[,.?!…]+$/, '')) ? aside : '',
  )
  return /\p{L}/u.test(left) ? left.trim() : said
}

/** After these a word, a number or half a sentence is rightly missing. */
const TAKEN_BACK =
  /\b(?:no wait|wait no|wait|no sorry|sorry|i mean|or rather|rather|actually|scratch that|make that|(?<=,\s?)no(?=,\s)|nein|quatsch|vielmehr|enfin|non(?=,?\s(?:à|au|plutôt|pardon|\p{L}+di(?!\p{L})|dimanche))|pardon|perdón|digo|mejor dicho|quer dizer|aliás|desculpa)\b|(?<!\p{L})(?:아니|아니다|아니지|아니아니|정정|\S*아니라)(?!\p{L})|말고|じゃなくて|ではなく|いや|不对|不是|不對|нет|точнее|вернее|à không|ไม่ใช่/iu

// What models put around their answer

/** The answer without all that seems to be put around it, and with more and more of that. */
function unwrapped(said: string, answer: string): string[] {
  const plain = said.includes('**') ? answer : answer.replace(/\*\*([^*\n]+)\*\*/g, '$1')
  const own = keysOf(unitsOf(said))
  const isForeign = (text: string) => compareUnits(unitsOf(text), own).share < 0.5
  const paragraphs = plain.trim().split(/\n\s*\n/)
  const meant = paragraphs.filter((paragraph) => !isForeign(paragraph)).join('\n\n')
  return [withoutLeadIn(meant, isForeign), withoutLeadIn(plain, isForeign), meant, plain].map((text) =>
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
