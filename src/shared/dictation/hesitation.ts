/**
 * Takes out the sounds of somebody who looks for words, where they can be nothing else: in Korean 음 may also be a
 * tone, 어 a friend's yes, and both 어 and 아 wonder. English ones need the language, as others have words like them.
 */
export function withoutHesitation(text: string): string {
  const korean = SPEAKS_OF_SOUNDS.test(text) ? text : text.replace(SENTENCE, withoutKoreanSounds)
  if (SPEAKS_OF_WORDS.test(korean)) return korean
  const aside = korean.replace(BEGUN_AGAIN, '$1').replace(ASIDE, ' ')
  return aside.replace(FILLER, (filler, next = '', at) => {
    if (!/^\p{Lu}/u.test(filler)) return next
    return STARTS_SENTENCE.test(aside.slice(Math.max(0, at - 3), at)) ? next.toUpperCase() : filler
  })
}

/** Dots behind one of the sounds don't end it. */
const SENTENCE = /(?:(?<!\S)(?:[음흠어아]+|으+음+)[,.…]+(?!\S)|[^.?!]|[.?!](?=\S))+[.?!]*/g
/** 흠 alone may be a flaw: "흠 잡을 데가 없어요". */
const SOUND = /^(?:(?<hum>으*음+|흠{2,}|흠(?=[,.…]))|(?<vowel>어+|아))[,.…]*$/
const DRAWN_OUT = /^(?:어{3,}|음{2,}|으+음+)/

const SPEAKS_OF_SOUNDS =
  /음악|음정|음계|화음|음표|악보|악기|노래|피아노|기타|연주|건반|박자|옥타브|멜로디|소리|글자|모음|자음|발음|받침|단어/
/** What belongs to a tone, or to a flaw. */
const OF_A_TONE =
  /^(?:높|낮|길이|이름|이탈|소거|제거|간격|사이|하나|[한두세네]\s(?:개|음|옥타브)|전체|자체|차이|처리|조[절정]|때문|정도|대신|없|있|양|극|전하|하(?:고|며|면서)\s)/
/** Whoever says so has heard or noticed something, and the sound belongs to it. */
const ANSWER =
  /^(?:(?:네(?!\s(?:시|개|명|번|분|살|달|장|권|잔|군데|가지))|예|응|참|뭐|왜|오|와)(?!\p{L})|그래(?!서)|그렇|그러(?!니까)|그럼|맞|진짜|정말|아니|됐|몰|좋|싫|깜짝|드디어|역시|(?:이|저)런(?!\p{L})|제발|잠[깐시]|글쎄|알[겠았]|괜찮|너무|배고|배불|아[프파]|피곤|힘들|귀찮|짜증|미안|죄송|고마|감사|안녕|여보세요|다르)/u
/** Somebody's words may begin with the sound: "그 말을 듣고 아 비가 오는구나 했어요". */
const QUOTES =
  /(?:구나|[다라자냐]고(?!\s(?:[보봅봐]|생각|믿))|[라다]며)(?!\S)|(?<!\S)(?:하고|하며|하면서|(?<![을를]\s)했|그랬|싶)/
const WONDERS = /(?:네요?|군요?|구나|잖아요?)[.?!]*$|!$/
const POLITE = /(?:요|[니시]다|니까|죠)[.?]*$/

const JOINT = /^(?:그러니까|그래서|그리고|그런데|근데|일단|아마|혹시)$/
const JOINT_FIRST = new RegExp(`${JOINT.source.slice(0, -1)}(?!\\S)`)
const SELF = /^(?:저[는도]|제가|저희[는가도]|제\s생각\p{L}*)(?!\p{L})/u
/** No sentence ends with these, and nothing before a tone: 은 and 는 may, as in "높은 음". */
const PARTICLE = /^\p{L}+(?:[이가을를에로도]|에서|부터|까지|에게|한테|께서?|에[는도]|에서[는도]|으로는)$/u
const TOPIC = /^\p{L}+[은는]$/u
/** Looks like a topic, and tells what a tone is like. */
const OF_TONES = /^(?:[높낮같맑굵짧깊작좋]은|(?:[들울떨틀]리|[내나치맞있없]|나오|부르|누르|끊기)는)$/
/** No noun follows these as its own. */
const ADVERB =
  /^(?:그제|어제|오늘|내일|모레|지금|방금|아까|이따가?|요즘|매[일주달년]|[월화수목금토일]요일|오[전후]|아침|저녁|다시|먼저|벌써|아직|바로|항상|보통|가끔|같이|함께|직접|미리|빨리|천천히|조금|좀|많이|약|[여거저]기서?)$/
/** It begins with a time, or says something of a thing. Who only likes what is there, or wonders, says less. */
const STATEMENT = new RegExp(
  `${JOINT_FIRST.source}|^(?:\\d|그제|어제|오늘|내일|모레|오[전후]|[월화수목금토일]요일|(?:지난|이번|다음)\\s[주달번해])|` +
    '^(?:\\S+\\s)?(?!(?:같이|많이|굳이|\\S*래도|\\S*[있없]는)\\s)\\p{L}+(?:[은는을를에로도]|에서|부터|까지|에게|한테|께|[이가]\\s\\S+)\\s',
  'u',
)

/** In words and the blanks between them: some recognisers write hours without a full stop. */
const LONGEST_REST = 80

function withoutKoreanSounds(sentence: string): string {
  const parts = sentence.split(/(\s+)/)
  const kept: string[] = []
  let before = ''
  for (let at = 0; at < parts.length; at += 2) {
    const part = parts[at] ?? ''
    if (SOUND.test(part)) {
      const rest = parts.slice(at + 2, at + LONGEST_REST).filter((word) => word.trim() && !SOUND.test(word))
      if (rest.length > 0 && isHesitation(part, before, rest.join(' '))) continue
    }
    kept.push(part, parts[at + 1] ?? '')
    if (part) before = part
  }
  return kept.join('')
}

function isHesitation(part: string, before: string, rest: string): boolean {
  const { hum, vowel } = SOUND.exec(part)?.groups ?? {}
  if (!hum && !vowel) return false
  if (DRAWN_OUT.test(part)) return !rest.endsWith('!')
  const isReaction = ANSWER.test(rest) || WONDERS.test(rest)
  if (hum ? OF_A_TONE.test(rest) : isReaction || QUOTES.test(rest)) return false
  if (before) {
    const word = before.replace(/[,…]+$/, '')
    if (JOINT.test(word) || PARTICLE.test(word)) return true
    return !isReaction && (ADVERB.test(word) || (TOPIC.test(word) && !(hum && OF_TONES.test(word))))
  }
  if (hum) return SELF.test(rest) || (!isReaction && STATEMENT.test(rest))
  return !vowel?.startsWith('아') && (SELF.test(rest) || (JOINT_FIRST.test(rest) && POLITE.test(rest)))
}

/** German, French, Spanish, Russian, Vietnamese and Thai ones, which are no words in any language. */
const SPACED = '(?:ä+h+m*|ö+h+m*|e+u+h+|h+eu+h*|e+h+m+|э+(?:-э+)+м*|ээ+м*|эм+|ờ+m+|เอ่อ+)'
/** Elsewhere a capital begins a name: "Frau Öhm". */
const STARTS_SENTENCE = /(?:^|[.?!…]["'”’»]?\s)$/
const SPEAKS_OF_WORDS = /wort|wörter|\bmots?\b|palabra|palavra|слов|звук|言葉|口癖|口头禅|口頭禪|คำ|\btừ\b/i
/** At the beginning of a sentence they have a comma of their own. */
const CALLS =
  'ja|nein|doch|hallo|hi|hey|danke|okay|ok|oui|non|si|bonjour|salut|merci|sí|no|hola|gracias|sim|não|olá|да|нет|привет|спасибо'
/** "Ich, äh, denke": the commas were for the sound alone, unless a clause begins behind it. */
const ASIDE = new RegExp(
  `(?<!(?:^|[.?!…]\\s)(?:${CALLS})),\\s+(?:${SPACED}[,.…]*\\s+)+(?!(?:dass|weil|ob|wenn|aber|sondern|mais|pero|mas|что|чтобы|если|но|а)(?!\\p{L}))(?=\\p{L})`,
  'giu',
)
/** "Wir, ähm, wir kommen": whoever goes on says the last word once more. */
const BEGUN_AGAIN = new RegExp(`(?<!\\p{L})(\\p{L}+),?\\s+(?:${SPACED}[,.…]*\\s+)+\\1(?!\\p{L})`, 'giu')
const FILLER = new RegExp(
  `(?<!\\S)(?:${SPACED}[,.…]*\\s+)+(?!(?:und|oder|et|ou|y|e|и|или)(?!\\p{L}))(\\p{L})?|(?:(?:え(?:[ーえ]+っ?|っ)と(?![思言])[ーぉお]*|(?<!\\p{L})えと(?=[、，,…])|あの[ーぉ]+)(?:(?:です)?ね(?=[、，,]))?|(?<!打)呃+(?!逆))[、，,…]*\\s*`,
  'giu',
)
