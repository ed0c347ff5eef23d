/* What denies a sentence. The lines of a list are languages: English, German, French, Spanish, Korean, Japanese. */

import { knownLanguageOf } from '../language/text-language.ts'
import { splitSpokenSentences } from '../speech/sentences.ts'
import { DENIED_ELSEWHERE } from './same-claim.ts'
import { compareUnits, keysOf, unitsOf } from './same-words.ts'

const anyOf = (...languages: readonly string[]) => new RegExp(`(?<!\\p{L})(?:${languages.join('|')})`, 'iu')

const DENIAL = anyOf(
  String.raw`(?:not|never|nobody|nothing|cannot|\p{L}+n['’]t)(?!\p{L})`,
  String.raw`(?:nichts?|kein\p{L}*|nie|niemals|niemand)(?!\p{L})`,
  String.raw`(?:pas|jamais|rien|aucune?)(?!\p{L})`,
  String.raw`(?:no|nunca|nadie)(?!\p{L})`,
  `[가-힣]*(?:않|없|(?<!까)지 ?(?:마|말))|(?:안|못) |아닙|아니에`,
  String.raw`[^\s。、]*?(?:ません|ない|なかった)`,
  // A short sentence makes them look like one of these.
  DENIED_ELSEWHERE,
)
/** These deny nothing, or what is as often said without them. */
const IDIOM = anyOf(
  `not (?:only|bad|wrong|at all)|no problem|(?:ca|do)(?:n['’]t| not) (?:wait|worry|forget|hesitate|mind)`,
  String.raw`nicht (?:nur|schlecht)|macht nichts|nichts dagegen|(?:vergiss|vergessen|zöger\p{L}*)(?: \p{L}+)? nicht|keine? (?:sorge|problem|ursache)`,
  String.raw`premiers? pas|pas (?:de (?:quoi|souci|problème)|seulement|mal)|n['’](?:oubli|hésit)\p{L}+ pas|(?:meilleure?s?|pires?|plus) [^.!?]*jamais`,
  String.raw`no (?:pasa nada|sol[oa]|olvid\p{L}*|dud\p{L}*|hay (?:de qué|problema)|te preocupes)|(?:mejor|peor|más)(?:es)? [^.!?]*nunca`,
  String.raw`\S*(?:면 안 [돼되됩]|수밖에|틀림없|문제없|상관없|잊지)|안 그래도|어쩔 수 없|다름|별거|걱정|주저`,
  String.raw`[^\s。、]*?(?:なけれ|なくて|ないと|かもしれ|すみません|申し訳|違いない|しょうが|仕方|とんでも|忘れ|しか)`,
)
/** May say the same without denying it: "closed" for "not open". */
const OPPOSITE = anyOf(
  String.raw`(?:no[rt]?|none|neither|without|only|except|unless|must|stop|off|out|false|wrong|empty|full|block\p{L}*|hardly|barely|few|i(?:n(?:val|corr|comp|act|vis|suf|cap|conn|util|trouv|disp|exist)|mp(?:oss|erf|rop)|rr(?:eg|el|[eé]v)|ll(?:[eé]g|is))\p{L}*|un\p{L}{3,}|dis\p{L}{3,}|non\p{L}*|fail\p{L}*|den(?:y|ied)|refus\p{L}*|reject\p{L}*|declin\p{L}*|forbid\p{L}*|violat\p{L}*|doubt|lack\p{L}*|miss\p{L}*|exclu\p{L}*|instead|avoid\p{L}*|prevent\p{L}*|los[est]\p{L}*|skip\p{L}*|free|still|leave|left|away|keep\p{L}*|same|too|closed?|cancel\p{L}*|broken?|busy|sick|gone|after|later|fine|against|punctual|on time|\p{L}+less)(?!\p{L})`,
  String.raw`(?:ohne|nein|nur|erst|weder|noch|kaum|un\p{L}{3,}|fehl\p{L}*|verboten|untersagt|statt|außer|aus|leer|falsch|ver(?:hinder|lier|lor|meid|biet|pass)\p{L}*|gleich\p{L}*|identisch\p{L}*|bleib\p{L}*|belassen|zu|frei|geschlossen|schlecht|krank|kaputt|weg|\p{L}+los|gut|günstig|abgesagt|dagegen|pünktlich)(?!\p{L})`,
  String.raw`(?:ne|non|ni|sans|sauf|échou\p{L}*|échec|mal\p{L}*|manqu\p{L}*|absen\p{L}*|perd\p{L}*|même|seul\p{L}*|interdi\p{L}*|refus\p{L}*|hors|vide|éviter?|trop|bon|fermée?s?|annul\p{L}*|panne)(?!\p{L})|n['’]`,
  String.raw`(?:sin|ni|ningun\p{L}*|ningún|nada|tampoco|sol[oa]|sólo|error|falt\p{L}*|mism\p{L}*|prohib\p{L}*|rechaz\p{L}*|fuera|vací\p{L}*|evit\p{L}*|des\p{L}{4,}|demasiado|cerrad\p{L}*|bien)(?!\p{L})`,
  `[가-힣 ]*(?:아니|아님|안|못|모르|말고|말|만|불|비|미|무|실패|금지|거부|거절|제외|막|잃|틀|잘못|오류|끄|꺼|부족|그대로|같|싫|빼|빠|아프|닫|취소|괜찮|맞|고장|모자|반대|제시간|아직)`,
  `[^。]*?(?:ず|ぬ|不|無|非|未|悪|失敗|なし|以外|だけ|のみ|まま|禁止|拒否|除|エラー|切|違|んで|なく|空|閉|休|まだ|故障|壊)`,
)

/**
 * The sentences of a text that deny what its source says, or say what that denies: of a translation those in the same
 * place, else those in the same words.
 */
export function oppositeSentences(source: string, text: string, isTranslation: boolean): string[] {
  const [said, written] = [source, text].map(sentencesOf) as [string[], string[]]
  if (isTranslation) {
    // One may say in two sentences what the other says in one.
    if (said.length !== written.length) return isOpposite(source, text) ? [text] : []
    return written.filter((sentence, index) => isOpposite(said[index] ?? '', sentence))
  }
  const known = said.map(describe)
  const [questions, claims] = [true, false].map((asks) =>
    known.filter(({ sentence }) => ASKS.test(sentence) === asks),
  ) as [Described[], Described[]]
  const opposite = written.filter((sentence) => {
    const one = describe(sentence)
    const isReply = () => questions.some((other) => isIn(one, other))
    // What denies may say a part of it. What says a part of a denial need not deny it, nor is "no" to a question wrong.
    const least = !one.denies ? 0.5 : isReply() ? 0.65 : 0
    const isAlike = (other: Described) => isIn(one, other) && isIn(other, one, least)
    return (
      claims.some((other) => other.denies !== one.denies && isOpposite(other.sentence, sentence) && isAlike(other)) &&
      !claims.some((other) => other.denies === one.denies && isAlike(other))
    )
  })
  return opposite.map((sentence) => sentence.replace(/^[^\p{L}\p{N}]+/u, '').trim())
}

/** A question that denies asks as often for a yes. In a long sentence much else may be denied. */
function isOpposite(one: string, other: string): boolean {
  if (ASKS.test(one) || ASKS.test(other) || Math.max(one.length, other.length) > LONGEST) return false
  const denies = (text: string) => DENIAL.test(text) && !IDIOM.test(text)
  if (!isKnown(one) || !isKnown(other)) return false
  const [denied, plain] = denies(one) ? [one, other] : [other, one]
  return denies(denied) && !DENIAL.test(plain) && !OPPOSITE.test(plain)
}

/** In any other language a sentence denies unseen, and the Portuguese "no" denies nothing. */
const isKnown = (text: string) => /^(?:en|de|fr|es|ko|ja)$/.test(knownLanguageOf(text) ?? '')

const ASKS = /[?？]|か。/
const LONGEST = 160

function sentencesOf(text: string): string[] {
  return splitSpokenSentences(text.replace(/\[[^\]\n]*\]/g, '').trim()).filter((sentence) => /\p{L}/u.test(sentence))
}

function describe(sentence: string) {
  const units = unitsOf(sentence)
  return { sentence, units, keys: keysOf(units), denies: DENIAL.test(sentence) }
}

type Described = ReturnType<typeof describe>

function isIn(part: Described, whole: Described, least = 0.5): boolean {
  return part.units.length > 0 && compareUnits(part.units, whole.keys).share > least
}
