/* What denies a sentence. The lines of a list are languages: English, German, French, Spanish, Korean, Japanese,
 * Portuguese, Russian, Vietnamese, Chinese, Thai. */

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
  String.raw`(?:não|ninguém|nenhum\p{L}*)(?!\p{L})`,
  String.raw`(?:не|нет|никто|никогда|ничего|нельзя)(?!\p{L})`,
  String.raw`(?:(?<!hàng )không(?! (?:khí|gian|quân|trung)(?!\p{L}))|chưa|chẳng|đừng)(?!\p{L})`,
  // Japanese writes these within words.
  '(?![^。]*[ぁ-ヿ])(?:[^。]*?(?:不|没|沒|未)|(?:[^。]*[，,])?(?:请|請|你|您)?[别別])',
  '[^\\s]*?(?:ไม่|อย่า)',
  // A short sentence makes them look like one of these.
  DENIED_ELSEWHERE,
)
/** These deny nothing, or what is as often said without them. */
const IDIOM = anyOf(
  `not (?:only|bad|wrong|at all)|no problem|(?:ca|do)(?:n['’]t| not) (?:wait|worry|forget|hesitate|mind|care)`,
  String.raw`nicht (?:nur|schlecht)|macht nichts|nichts dagegen|(?:vergiss|vergessen|zöger\p{L}*)(?: \p{L}+)? nicht|keine? (?:sorge|problem|ursache)`,
  String.raw`premiers? pas|pas (?:de (?:quoi|souci|problème)|seulement|mal)|n['’](?:oubli|hésit)\p{L}+ pas|(?:meilleure?s?|pires?|plus) [^.!?]*jamais`,
  String.raw`no (?:pasa nada|sol[oa]|olvid\p{L}*|dud\p{L}*|hay (?:de qué|problema)|te preocupes)|(?:mejor|peor|más)(?:es)? [^.!?]*nunca`,
  String.raw`\S*(?:면 안 [돼되됩]|수밖에|틀림없|문제없|상관없|잊지)|안 그래도|어쩔 수 없|다름|별거|걱정|주저`,
  String.raw`[^\s。、]*?(?:なけれ|なくて|ないと|かもしれ|すみません|申し訳|違いない|しょうが|仕方|とんでも|忘れ|しか)`,
  String.raw`pois não|não (?:deixe de|precisa|faz mal|foi nada|só|apenas|há de quê|vejo a hora|demor\p{L}+|esque\p{L}+|se (?:esque|preocup)\p{L}+|hesit\p{L}+)`,
  String.raw`(?:чуть|пока)(?: \p{L}+)? не|не (?:торопись|спеши\p{L}*|только|менее|более|стоит благодарности|забуд\p{L}+|за что|против|волнуй\p{L}*|беспокой\p{L}*|стесняй\p{L}*)|ничего страшного`,
  'không (?:thể không|đầy|chỉ|sao|có (?:gì|chi)|vội|cần)|(?:bằng|số) không|đừng (?:quên|lo|ngại)',
  '[^。]*?(?:[来來]不及|[说說]不定|忍不住|[别別](?:着|著)?急|不[用客急小少错錯过過仅僅只但断斷久管论論如同得必要好透]|未[来來]|[对對]不起|差不多|[别別][忘担擔的人]|没[关關]系|沒關係)',
  '[^\\s]*?(?:ไม่(?:ว่า|เพียง|เป็นไร|ต้อง|ได้เจอกันนาน)|อย่า(?:ลืม|งไร|ง))',
)
/** May say the same without denying it: "closed" for "not open". */
const OPPOSITE = anyOf(
  String.raw`(?:no[rt]?|none|neither|without|only|except|unless|must|stop|off|out|false|wrong|empty|full|block\p{L}*|hardly|barely|few|short|i(?:n(?:val|corr|comp|act|vis|suf|cap|conn|util|trouv|disp|exist)|mp(?:oss|erf|rop)|rr(?:eg|el|[eé]v)|ll(?:[eé]g|is))\p{L}*|un\p{L}{3,}|dis\p{L}{3,}|non\p{L}*|fail\p{L}*|den(?:y|ied)|refus\p{L}*|drop\p{L}*|omit\p{L}*|independent\p{L}*|optional\p{L}*|otherwise|reject\p{L}*|declin\p{L}*|forbid\p{L}*|violat\p{L}*|doubt|lack\p{L}*|miss\p{L}*|exclu\p{L}*|instead|avoid\p{L}*|prevent\p{L}*|los[est]\p{L}*|skip\p{L}*|free|still|leave|left|away|stay\p{L}*|quiet\p{L}*|cheap\p{L}*|near\p{L}*|late|early|quick\p{L}*|soon|take (?:your|it)|keep\p{L}*|same|too|closed?|cancel\p{L}*|broken?|busy|sick|gone|after|later|fine|against|punctual|on time|\p{L}+less)(?!\p{L})`,
  String.raw`(?:ohne|nein|nur|erst|weder|noch|kaum|un\p{L}{3,}|fehl\p{L}*|verboten|untersagt|statt|außer|aus|leer|falsch|ver(?:hinder|lier|lor|meid|biet|pass)\p{L}*|gleich\p{L}*|identisch\p{L}*|bleib\p{L}*|belassen|zu|frei|geschlossen|schlecht|krank|kaputt|weg|\p{L}+los|gut|günstig|(?:ab|aus)ge\p{L}+|dagegen|pünktlich)(?!\p{L})`,
  String.raw`(?:ne|non|ni|sans|sauf|échou\p{L}*|échec|mal\p{L}*|manqu\p{L}*|absen\p{L}*|perd\p{L}*|même|seul\p{L}*|interdi\p{L}*|refus\p{L}*|hors|vide|éviter?|trop|bon|fermée?s?|annul\p{L}*|panne)(?!\p{L})|n['’]`,
  String.raw`(?:sin|ni|ningun\p{L}*|ningún|nada|tampoco|sol[oa]|sólo|error|falt\p{L}*|mism\p{L}*|prohib\p{L}*|rechaz\p{L}*|fuera|vací\p{L}*|evit\p{L}*|des\p{L}{4,}|demasiado|cerrad\p{L}*|bien)(?!\p{L})`,
  `[가-힣 ]*(?:아니|아님|안|못|모르|말고|말|만|불|비|미|무|실패|금지|거부|거절|제외|막|잃|틀|잘못|오류|끄|꺼|부족|그대로|같|싫|빼|빠|아프|닫|취소|괜찮|맞|고장|모자|반대|제시간|아직)`,
  `[^。]*?(?:ず|ぬ|不|無|非|未|悪|失敗|なし|以外|だけ|のみ|まま|禁止|拒否|除|エラー|切|違|んで|なく|空|閉|休|まだ|故障|壊)`,
  String.raw`(?:sem|nem|só|apenas|somente|exceto|menos|err\p{L}*|falh\p{L}*|falt\p{L}*|fech\p{L}*|cancel\p{L}*|recus\p{L}*|imposs\p{L}*|inv[áa]l\p{L}*|desc\p{L}*|desa\p{L}*|fora|mesm\p{L}*|nunca|ainda|evit\p{L}*|proib\p{L}*|vazi\p{L}*)(?!\p{L})`,
  String.raw`за пределами|(?:без\p{L}*|не\p{L}{2,}|ни\p{L}*|отказ\p{L}*|отсутств\p{L}*|запре\p{L}*|только|лишь|кроме|закры\p{L}*|отмен\p{L}*|ошиб\p{L}*|пуст\p{L}*|нулев\p{L}*|избе\p{L}*|от?ключ\p{L}*|пропус\p{L}*|вне|ещё|сохран\p{L}*|остав\p{L}*|игнор\p{L}*)(?!\p{L})`,
  String.raw`(?:sai|lỗi|hết|cấm|thiếu|vô|trống|tắt|chỉ|ngoài|hủy|huỷ|đóng|bỏ|trừ|mất|tránh|bất|phi|cản|vẫn|thất|hỏng|từ chối)(?!\p{L})`,
  '[^。]*?(?:[才无無非否禁拒失错錯空关關閉闭取消缺除停仅僅只免勿保忽略跳坏壞仍]|以外)',
  '[^\\s]*?(?:ผิด|หมด|ห้าม|ขาด|ปิด|ยกเลิก|เท่านั้น|ว่าง|เสีย|หาย|เว้น|ยัง|ล้มเหลว|นอก)',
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
      claims.some(
        (other) =>
          other.denies !== one.denies &&
          isAlike(other) &&
          isOpposite(other.sentence, sentence) &&
          (one.denies || isIn(describe(deniedIn(other.sentence)), one)),
      ) && !claims.some((other) => other.denies === one.denies && isAlike(other))
    )
  })
  return opposite.map((sentence) => sentence.replace(/^[^\p{L}\p{N}]+/u, '').trim())
}

/** A question that denies asks as often for a yes. In a long sentence much else may be denied. */
function isOpposite(one: string, other: string): boolean {
  if (
    [one, other].some((each) => ASKS.test(each) || WONDERS.test(each)) ||
    Math.max(one.length, other.length) > LONGEST
  )
    return false
  if (!isKnown(one) || !isKnown(other)) return false
  const denies = (text: string) => DENIAL.test(text) && !IDIOM.test(text)
  const [first, second] = [one, other].map(withoutOtherNo) as [string, string]
  const [denied, plain] = denies(first) ? [first, second] : [second, first]
  return denies(denied) && !DENIAL.test(plain) && !OPPOSITE.test(plain)
}

/** In any other language a sentence denies unseen. */
const isKnown = (text: string) => !/^(?:it|undefined)$/.test(String(knownLanguageOf(text)))

/** "No. 5" is a number, and the Portuguese "no" is "in the". */
const withoutOtherNo = (text: string) =>
  text.replace(knownLanguageOf(text) === 'pt' ? /(?<!\p{L})nos?(?!\p{L})/giu : /(?<!\p{L})no\. ?(?=\d)/giu, '')

const ASKS = /[?？]|か。/
/** "Ob er kommt oder nicht" */
const WONDERS =
  /(?<!\p{L})(?:whether|wonder|or not|ли|ob|oder nicht|ou non|o no|ou não|или нет|hay không|không[.!]*$)(?!\p{L})|หรือไม่|是否|[还還]是不|かどうか|는지/iu
const LONGEST = 160

function sentencesOf(text: string): string[] {
  return splitSpokenSentences(text.replace(/\[[^\]\n]*\]/g, '').trim()).filter((sentence) => /\p{L}/u.test(sentence))
}

function describe(sentence: string) {
  const units = unitsOf(sentence)
  return { sentence, units, keys: keysOf(units), denies: DENIAL.test(sentence) }
}

/** Of "Lunch is at noon, Tom isn't coming" only the end. Thai parts clauses by blanks. */
function deniedIn(sentence: string): string {
  const clauses = sentence.split(/[,，;；]|(?<=\p{Script=Thai}) (?=\p{Script=Thai})/u)
  return clauses.filter((clause) => DENIAL.test(clause)).join(' ')
}

type Described = ReturnType<typeof describe>

function isIn(part: Described, whole: Described, least = 0.5): boolean {
  return part.units.length > 0 && compareUnits(part.units, whole.keys).share > least
}
