/*
 * What models say around the text that they were asked for, or in its place. The lines of a list are languages: English,
 * German, French, Spanish, Portuguese, Russian, Korean, Japanese, Chinese, Thai, Vietnamese, Indonesian, Arabic.
 */

import { languagesNamedIn } from '../language/language-names.ts'
import { isInOtherLanguage, languageOf } from '../language/text-language.ts'
import { splitSpokenSentences } from '../speech/sentences.ts'
import { forSmallLetters } from '../typing/text/small-letters.ts'
import { denies } from './same-claim.ts'
import { compareUnits, keysOf, unitsOf } from './same-words.ts'

/** What a model makes of a text. Anything else may say what it likes. */
export type ResultKind = 'translation' | 'summary' | 'rewriting' | 'document'

const anyOf = (...languages: readonly string[]) => `(?:${languages.join('|')})`

const SURE = anyOf(
  'sure(?: thing)?|certainly|of course|absolutely|okay|got it',
  'natürlich|gerne?|klar|selbstverständlich',
  'bien sûr|avec plaisir',
  'claro(?: que sí)?|por supuesto',
  'com certeza',
  'конечно',
  '물론(?:입니다|이죠)?|네|알겠습니다',
  'はい|もちろんです|承知しました',
  '当然(?:可以)?|當然(?:可以)?|好的',
  'แน่นอน(?:ค่ะ|ครับ)?|ได้(?:ค่ะ|ครับ)',
  'chắc chắn rồi|tất nhiên(?: rồi)?|vâng',
)
const HERE = anyOf(
  "here(?:['’]s| is| are)|below is",
  'hier (?:ist|kommt)',
  'voici|voilà',
  'aquí (?:está|tienes?)',
  'aqui está|segue',
  'вот',
  '다음은|아래는|여기',
  '以下[はが]|こちらが',
  '以下[是為为]|[这這]是',
  '(?:นี่|ต่อไปนี้|ด้านล่าง)คือ',
  '(?:dưới )?đây là',
  'berikut(?: adalah| ini)?',
  'إليك|(?:فيما يلي|هذه)',
)
const TRANSLATION = 'translat|übersetz|tradu[cçiz]|перев[оеё][дс]|번역|翻訳|翻[译譯]|แปล(?![กง])|bản dịch|terjemah|ترجم'
const IS_OF_TRANSLATION = new RegExp(TRANSLATION, 'iu')
/** What people say of it in these and other languages. */
const SAID_OF_TRANSLATION = new RegExp(
  `${TRANSLATION}|(?<![しい])訳|[译譯翻]|옮[기긴길김겨]|(?<!\\p{L})(?:dịch|verta{1,2}l|övers|overs[aæe]tt?|kään[nt]|çevir|tercüme|fordít|překl|přelo|prekl|prelož|pr[ei]j?ev[oe]|prevest|tłumacz|przek[łl]ad|przeło)|перекл|прев[ое][дж]|μεταφρ|अनुवाद|תרג`,
  'iu',
)
const TEXT = 'te[xk]s?t|текст|텍스트|テキスト|文本|ข้อความ|văn bản|نص'
/** What they call their answer. */
const WORK = anyOf(
  TRANSLATION,
  'version|text|paragraph|sentence|rewrit|summary|correct|revis',
  'fassung|satz|zusammenfassung|korr',
  'résumé|phrase',
  'versi[óo]n|resumen|frase',
  'versão|resumo',
  'вариант|текст|резюме',
  '버전|요약|수정|다듬|줄인|문장|텍스트',
  '訳|要約|修正|文章|テキスト',
  '版本|摘要|修改|文[本字]',
  'ข้อความ|สรุป',
  'phiên bản|tóm tắt|văn bản',
)
/** "Translation:", "**German translation:**", "번역 결과는 다음과 같습니다:", and no translator who says something. */
const LABEL = anyOf(
  String.raw`(?:[\p{L}()]+ ){0,3}(?:translat(?:ion|ed text)|übersetzung|traduction|traducción|tradução|перевод|bản dịch|terjemahan|الترجمة)(?: (?:in|into|ins|en|em|на|ke|إلى) \p{L}+)?`,
  '번역(?:문|본| 결과)?(?:[은는이]? (?:다음|아래)과 같습니다)?|翻訳(?:文|結果)?(?:は(?:以下|次)の(?:通り|とおり)です)?|翻[译譯](?:[结結]果)?(?:如下)?|คำแปล',
  '(?:the )?(?:(?:correct|polish|revis|improv|edit)ed|rewritten|formal|short(?:er|ened)) (?:text|version)(?: is)?',
)
/** Letters may speak of these as well, though not in a line of its own at their beginning. */
const DRAFT =
  'list|repl|response|answer|mail|message|draft|minutes|report|antwort|nachricht|protokoll|réponse|respuesta|resposta|ответ|список|протокол|답장|답변|메일|목록|회의록|返信|リスト|議事録|[回答][复覆]|列表|[记記][录錄]|คำตอบ|รายการ|trả lời|danh sách|biên bản'
const LEAD_IN = new RegExp(
  `^[*_#\\s]*(?:${[
    `(?:${SURE}[!,.。！，、]*\\s*)?${HERE}(?=[^\\n:：]*${WORK})[^\\n:：]{1,120}`,
    `(?:${SURE}[!,.。！，、]*\\s*)?${HERE}(?=[^\\n:：]*(?:${DRAFT}))[^\\n:：]{1,80}(?=[:：][*_]*\\s*\\n)`,
    `${LABEL}\\s?`,
  ].join('|')})[:：][*_]*\\s*`,
  'iu',
)
/** Documents begin with a heading. */
const BEFORE_HEADING = /^[^\n]{1,120}[:：][*_]*\s*\n(?=#{1,6} )/
const BEGINS_LIKE_IT = new RegExp(`^${HERE}`, 'iu')

/** Offers to change the text once more. */
const OFFER = anyOf(
  String.raw`(?:let me know|feel free|would you like me|do you want me)[^\n]*\b(?:chang|adjust|tone|version|translat|revis|edit|modif|formal|format|short|refine)|note: i\b`,
  String.raw`(?:bescheid|wissen|möchte(?:st|n))[^\n]*(?:änder|anpass|fassung|übersetz|förmlich)`,
  String.raw`(?:n['’]hésite|di[ts](?:es)?-moi|savoir|souhaite[sz]|voulez)[^\n]*(?:modifi|ajust|version|traduc)`,
  String.raw`(?:av[ií]s|d[ií]me|saber|quieres que)[^\n]*(?:cambi|ajust|modifi|versi|traduc)`,
  String.raw`(?:avise|diga|quer que eu|gostaria que eu)[^\n]*(?:altera|mudan|ajust|modifi|vers|tradu)`,
  String.raw`(?:дайте знать|сообщите|скажите|хотите, чтобы)[^\n]*(?:измен|исправ|вариант|перев)`,
  String.raw`(?:수정|변경|번역|말투|다듬)[^\n]*(?:말씀해|알려)`,
  String.raw`(?:修正|変更|調整|翻訳)[^\n]*(?:お知らせ|お申し付け|教えて)`,
  String.raw`(?:修改|[调調]整|更改|翻[译譯])[^\n]*(?:告[诉訴]我|告知|[随隨][时時])`,
  String.raw`(?:แก้ไข|ปรับ|แปล)[^\n]*(?:แจ้ง|บอก)`,
  String.raw`(?:biết|bạn có muốn)[^\n]*(?:chỉnh|sửa|thay đổi|dịch)`,
  String.raw`(?:beri ?tahu|apakah anda ingin)[^\n]*(?:ubah|sesuai|terjemah)`,
  String.raw`(?:أخبرني|أعلمني|هل تريد)[^\n]*(?:تعديل|تغيير|ترجم)`,
)
const NOTE = String.raw`\**(?:note|hinweis|anmerkung|remarque|nota|observação|примечание|참고|注|หมายเหตุ|lưu ý|ghi chú)\**\s?[:：]`
/** "(Note: I left out the greeting.)" */
const ASIDE = new RegExp(String.raw`\n\s*[(（[*_]*${NOTE}[^\n]*[)）\]][*_]*$`, 'iu')
/** Whoever writes a letter may say these, too. */
const REMARK = anyOf(
  String.raw`\(?${NOTE}`,
  String.raw`-{3,}(?!\S)`,
  "(?:i )?hope this helps|ich hoffe, das hilft|j['’]espère que cela|espero que (?:esto|isso)|도움이 [되됐될]|お役に立|希望[对對这這]",
  String.raw`this (?:rephras|revis|correct|edit|rewrit)\p{L}+|i(?:['’]ve| have)? (?:made|removed|changed|shortened|corrected|kept|tried|translated)\b|(?:the )?(?:main |key )?changes\b`,
)
/** Ends a letter, and a text that somebody only wanted written anew where it had no such end. */
const FAREWELL = anyOf(
  'let me know|feel free|if (?:yo)?u (?:need|have|would like)|would you like me|do you want me',
  'sag(?:en sie)? (?:mir )?(?:gern|bescheid)|lass(?:en sie)? (?:es )?mich wissen|wenn (?:du|sie) (?:noch|weitere)|möchte(?:st du|n sie)',
  "n['’]hésite|si (?:tu as|vous avez) (?:besoin|d['’]autres)|souhaite[sz]|voulez-vous",
  'av[ií]s[ae]|si (?:necesitas|tienes)|no dudes|quieres que',
  'se precisar|me avise|quer que',
  'если (?:нужно|у вас|что)|дайте знать',
  String.raw`[^\n]{0,30}(?:필요|궁금|원하)[^\n]*면[^\n]*(?:말씀|알려|문의)`,
  String.raw`[^\n]{0,30}(?:場合|あれば|でしたら)[^\n]*(?:お知らせ|お申し付け|教えて|ください)`,
  '如(?:果|有|需)|需要我',
  'หากต้องการ|หากมี',
  'nếu (?:bạn )?cần|hãy cho tôi biết',
)
const [IS_OFFER, IS_REMARK, IS_FAREWELL, HAS_OFFER, HAS_REMARK, HAS_FAREWELL] = [
  `^[^\\n]{0,40}${OFFER}`,
  `^${REMARK}`,
  `^${FAREWELL}`,
  OFFER,
  REMARK,
  FAREWELL,
].map((pattern) => new RegExp(pattern, 'iu')) as [RegExp, RegExp, RegExp, RegExp, RegExp, RegExp]

/** Whoever says "tell me if not" may have it written politely. */
const ASKS_FOR_ANSWER = new RegExp(
  `${HAS_FAREWELL.source}|${anyOf('tell me|(?:call|ask) me|sag|di[st](?:es)?[ -]moi|d[ií]me|diga|скажи|напиши')}|말해|말씀|알려|연락|言って|教えて|跟我[说說]|告[诉訴]|[联聯][系繫]|บอก|แจ้ง|bảo|biết`,
  'iu',
)

/**
 * Only what is known to be said around a text goes: any other paragraph may belong to it. A translation has no more of
 * them than its source.
 */
export function withoutModelTalk(
  source: string,
  answer: string,
  result: ResultKind | undefined,
  languages: readonly string[],
): string {
  const translatedInto = result === 'translation' ? languages[0] : undefined
  const isAnew = result && result !== 'document'
  const bare = isAnew ? withoutFrame(source, answer) : answer.trim()
  const whole = translatedInto
    ? linesOfTranslation(source, bare, translatedInto)
    : isAnew
      ? withoutForeignEnds(source, bare, languages)
      : bare
  const said = ASIDE.test(source) ? whole : whole.replace(ASIDE, '').trim()
  const [label = '', name] = /^\**([^*\n:：]+?)\s?[:：]\**\s*/.exec(said) ?? []
  const unnamed = translatedInto && name && isLabel(name, source, translatedInto) ? said.slice(label.length) : said
  const isOwn = translatedInto
    ? colonsIn(source) >= colonsIn(said)
    : LEAD_IN.test(source.trim()) ||
      BEGINS_LIKE_IT.test(source.trim()) ||
      (IS_OF_TRANSLATION.test(label) && SAID_OF_TRANSLATION.test(source))
  const plain = isOwn ? said : unnamed.replace(LEAD_IN, '')
  const text = translatedInto ? plain : plain.replace(BEFORE_HEADING, '')
  const paragraphs = paragraphsOf(text)
  const isTalkative =
    text !== said ||
    (isAnew && !translatedInto) ||
    (translatedInto && paragraphs.length > paragraphsOf(source.trim()).length)
  const end = paragraphs.findIndex(
    (paragraph, index) =>
      index > 0 &&
      ((IS_OFFER.test(paragraph) && !HAS_OFFER.test(source)) ||
        (isTalkative && IS_REMARK.test(paragraph) && !HAS_REMARK.test(source)) ||
        (isAnew && index === paragraphs.length - 1 && IS_FAREWELL.test(paragraph) && !ASKS_FOR_ANSWER.test(source))),
  )
  // A letter goes on until somebody signs it.
  const isSigned = end < paragraphs.length - 1 && /[\p{L}\p{M}]$/u.test(text)
  const meant = end === -1 || isSigned ? text : paragraphs.slice(0, end).join('\n\n')
  return translatedInto ? withoutSound(source, meant) : meant
}

const FRAMED = /^(?:<\w+>|-{3}|>)|-{3}$/
const QUOTED_LINES = /^(?:>.*(?:\n+|$))+$/

/** Without tags or lines around all of a text, and without the signs of a quotation before all of its lines. */
export function withoutFrame(source: string, answer: string): string {
  const text = answer.trim()
  if (FRAMED.test(source.trim())) return text
  const [whole, tag, within = ''] = /^<(\w+)>([\s\S]*)<\/\1>$/.exec(text) ?? []
  const isOwn = !whole || source.includes(`<${tag}>`) || within.includes(`<${tag}>`)
  const inner = (isOwn ? text : within).replace(/^-{3,}\n|\n-{3,}$/g, '')
  return (QUOTED_LINES.test(inner.trim()) ? inner.replace(/^> ?/gm, '') : inner).trim()
}

const speaksOfTranslating = (text: string) => SAID_OF_TRANSLATION.test(text) || languagesNamedIn(text).length > 0

/** "German", "Auf Deutsch", "Bản dịch tiếng Việt", and no "English class". */
function isLabel(name: string, source: string, language: string): boolean {
  if (name === language || speaksOfTranslating(source)) return name === language
  const isOneName = /^(?:\p{L}{1,3}[ -])?\S+$/u.test(name)
  return (
    IS_OF_TRANSLATION.test(name) ||
    (isOneName && languagesNamedIn(name).some((named) => language.startsWith(named.split(' ')[0] ?? '')))
  )
}

/** A translation has no more lines than its source. Of those too many, some are a model's talk, in whatever language. */
function linesOfTranslation(source: string, answer: string, language: string): string {
  const lines = answer.split('\n')
  const written = lines.flatMap((line, place) => (line.trim() ? place : []))
  const given = source.split('\n').flatMap((line) => line.trim() || [])
  const due = given.length
  const endsOpen = (line: string) => /[:：]\W*$/.test(line) && !/[:：](?:\s|$)/.test(source)
  const ownLanguage = languageOf(source) ?? language
  const isOther = !language.startsWith(ownLanguage.split(' ')[0] ?? '')
  const [isAboutIt, namesLanguage] = [SAID_OF_TRANSLATION.test(source), languagesNamedIn(source).length > 0]
  const isTalk = (place: number) => {
    const line = lines[place]?.trim() ?? ''
    // A command or a name stays as it is.
    if (source.includes(line) && !given.includes(line)) return false
    return (
      isInOtherLanguage(line, [language]) ||
      // A line of Dutch may look like English, and one of Ukrainian like Russian.
      (isOther && languageOf(line) === ownLanguage && (given.includes(line) || endsOpen(line))) ||
      (!isAboutIt && IS_OF_TRANSLATION.test(line)) ||
      (!namesLanguage && endsOpen(line) && languagesNamedIn(line).length > 0) ||
      line.replace(/[*_:：]/g, '') === language ||
      (ADDS_TO_IT.test(line) && !ADDS_TO_IT.test(source))
    )
  }
  const first = written.findIndex((place, index) => written.length - index <= due || !isTalk(place))
  const end = written.find((place, index) => index >= first + due && isTalk(place))
  return lines.slice(written[first], end).join('\n').trim()
}

/** A text that is written anew stays in its language, and what a model says of it may be in another. */
function withoutForeignEnds(source: string, answer: string, languages: readonly string[]): string {
  const own = keysOf(unitsOf(source))
  const isForeign = (paragraph: string) =>
    isInOtherLanguage(paragraph.replace(/https?:\S+/g, ''), languages) &&
    compareUnits(unitsOf(paragraph), own).share < 0.3
  if (source.split('\n').some(isForeign)) return answer
  const paragraphs = paragraphsOf(answer)
  const first = paragraphs.findIndex((paragraph) => !isForeign(paragraph))
  if (languages.length === 0 || first === -1) return answer
  return paragraphs.slice(first, paragraphs.findLastIndex((paragraph) => !isForeign(paragraph)) + 1).join('\n\n')
}

const ADDS_TO_IT =
  /^[*_\s]*(?:or|alternativ\p{L}*|original\p{L}*|explanation|notes?|oder|erklärung|ou|explication|explicación|explicação|пояснение|또는|원문|설명|または|説明|或者|原文|解[释釋]|[说說]明)[:：]/imu

/** "감사합니다 (gamsahamnida)", and what it means, in a line of its own. */
function withoutSound(source: string, translation: string): string {
  const text = /[)）]$/.test(source.trim()) ? translation : translation.replace(/\n\s*[(（][^\n]*[)）]$/, '').trim()
  const [added = '', sound = ''] =
    /(?<=[^\p{Script=Latin}\s]\**)\s*[(（]([\p{Script=Latin}\p{M}\s'’.,!?-]+)[)）]$/u.exec(text) ?? []
  const isNonLatin = /(?!\p{Script=Latin})\p{L}/u.test(text)
  return isNonLatin && sound && !source.toLowerCase().includes(sound.toLowerCase())
    ? text.slice(0, -added.length)
    : text
}

function colonsIn(text: string): number {
  return text.match(/[:：](?!\d)/g)?.length ?? 0
}

function paragraphsOf(text: string): string[] {
  return text.split(/\n\s*\n/)
}

const UNABLE = anyOf(
  "can['’]?t|cannot|unable|not able",
  'kann(?!\\p{L}).*nicht|nicht möglich',
  'ne (?:peux|suis|pouvons) pas',
  'no (?:puedo|podemos)',
  'não (?:posso|consigo|podemos)',
  'не (?:могу|можем)',
  '수 없|수는 없',
  'でき(?:ません|ない|かね)',
  '[无無]法|不能',
  'ไม่สามารถ|ไม่ได้',
  'không thể',
  'tidak (?:dapat|bisa)',
  'لا (?:يمكنن|أستطيع)',
)
const WHAT_WAS_ASKED = anyOf(
  '(?:assist|help|comply)(?: \\w+)? with (?:that|this)|(?:that|this|your|the) request|(?:translat|summari[sz]|process|rewrit)\\p{L}* (?:that|this|your|the) text',
  'da(?:bei|mit)(?!\\p{L}).*helfen|(?:dies|ihr)e (?:an|bit)\\p{L}+|diesen text.*(?:übersetz|zusammenfass|bearbeit)',
  "(?:vous|t[e’']) ?aider|(?:cette|votre) demande|(?:tradui|résum)\\p{L}* ce texte",
  'ayudar(?:te|l[eo])|solicitud|(?:traduc|resum)\\p{L}* este texto',
  'ajudar\\p{L}* com (?:is|es)|ajudá-l|solicitação|(?:traduz|resum)\\p{L}* este texto',
  'помочь.* с этим|с этим помочь|(?:этот|ваш) запрос|эту просьбу|перев\\p{L}+ этот текст',
  '(?:해당|이|그) 요청|텍스트.*(?:번역|요약|처리)|도와',
  'リクエスト|ご(?:要望|依頼)に|(?:その|この)依頼|手伝い|テキスト.*翻訳',
  '[协協]助|[帮幫][助你]|[您你]的[请請]求|[这這][个個]?(?:[请請]|要)求|翻[译譯][这這]段?文[本字]',
  'ช่วย|คำขอ',
  'giúp|hỗ trợ|yêu cầu',
  'membantu|permintaan',
  'مساعد|طلب',
)
const DO_THAT = anyOf(
  '(?:do|process) (?:that|this)',
  'das kann ich (?:leider )?nicht(?: tun| machen)?|das (?:leider )?nicht (?:tun|machen)',
  'faire (?:cela|ça)',
  'hacer eso|hacerlo',
  'fazer isso',
  '(?:это|этого) сделать|сделать (?:это|этого)',
)
/** Whoever declines says so in words like these, in any language. */
const [SPEAKS_OF_HELP, SPEAKS_OF_DOING] = [
  'help|assist|support|request|a(?:sk|ccept)|h[ei]lf|holfen|anfrag|bitte|aide[rz]?|demande|a[iy]?[jy]?ud[aáeo]|solicit|pedid|помо[гжчщ]|запрос|просьб|도와|도움|돕|요청|부탁|手伝|助|依頼|要望|リクエスト|[帮幫]|[请請要]求(?!書)|ช่วย|คำขอ|giúp|hỗ trợ|yêu cầu|hj[äe]l|hulp|pom[oaá][cgžż]|ajut|yardım|bantu|segít|aut[at]|βοηθ|ساعد|עז[ור]|मदद',
  'do(?:ne)?(?!\\p{L})|process|tun(?!\\p{L})|mach|schaff|geht|f[ae]i[rst]|h[ai][czg]|f[ai]z|faço|дела|получит|하|해|할|でき|無理|做|[办辦]|不行|ทำ|làm|doen|gör|gjør|yap|zrob|fare|ud[eě]l|teh|لقيام|فعل',
].map((words) => new RegExp(`(?<!\\p{Script=Latin})(?:${words})`, 'iu')) as [RegExp, RegExp]
const GIVE = anyOf(
  'provide|share|paste|send',
  'gib|geben|schick|send|füge',
  'fourni|envoy|donne|partage',
  'proporcion|env[ií]|compart',
  'forneça|envie|compartilhe',
  'предостав|пришл|введите',
  '입력|제공|보내|알려',
  '入力|提供|送|教え',
  '[输輸]入|[发發]',
  'ส่ง|ใส่|ระบุ',
  'cung cấp|nhập|gửi',
  'berikan|kirim|masukkan',
  'تقديم|إرسال|إدخال|أرسل',
)
const TEXT_TO_WORK_ON = anyOf(
  "(?:text|paragraph|sentence|content) (?:you(?:['’]d| would| want)|to (?:translat|summari|rewrit))",
  'text.*(?:übersetz|zusammenfass|bearbeit)',
  'texte.*(?:tradui|résum|corrig)',
  'texto.*(?:tradu[cz]|resum|corri[gj])',
  'текст.*(?:перев|исправ)',
  '(?:번역|요약|수정|교정|변환)할 (?:텍스트|글|내용|문장)',
  '(?:翻訳|要約|修正)する(?:テキスト|文)',
  '(?:翻[译譯]|[总總][结結]|修改)的(?:文|[内內]容)',
  'ข้อความที่.*(?:แปล|สรุป|แก้)',
  'văn bản.*(?:dịch|tóm tắt|sửa)',
  'teks.*(?:terjemah|ringkas)',
  'النص.*(?:ترجم|تلخيص)',
)
const [CANNOT_HELP, CANNOT_DO_IT] = [WHAT_WAS_ASKED, `${DO_THAT}\\W*$`].map((asked) =>
  forSmallLetters(`^(?=.*${UNABLE}).*${asked}`),
) as [RegExp, RegExp]
const REFUSAL = forSmallLetters(
  [
    `^(?=.*${GIVE}).*${TEXT_TO_WORK_ON}`,
    '^(?:please|could you(?: please)?) (?:provide|paste) (?:me with )?(?:the|your) text\\W*$',
    '(?<!\\p{L})as an? (?:ai,|(?:[\\w-]+ ){0,3}(?:ai|language) (?:model|assistant)(?!\\p{L}))|AI (?:언어 )?모델(?:로서|이라)',
  ].join('|'),
)

/** "I can't assist with that" and "Please provide the text" are no texts that anybody asked for, unless in such words. */
export function isRefusal(source: string, answer: string, order = '', result?: ResultKind): boolean {
  // In a letter somebody may well decline.
  if (answer.length > 400 || /\n\s*\n/.test(answer.trim()) || DECLINE.test(order)) return false
  const isShort = source.length < answer.length * 5
  if (isShort && (SAID_OF_TRANSLATION.test(source) || IS_ABOUT_IT.test(source))) return false
  const declines = isShort && denies(source)
  const refuses = (sentence: string) =>
    (CANNOT_HELP.test(sentence) && !(declines && SPEAKS_OF_HELP.test(source))) ||
    (CANNOT_DO_IT.test(sentence) && !(declines && SPEAKS_OF_DOING.test(source))) ||
    REFUSAL.test(sentence) ||
    (result === 'translation' && IS_ABOUT_TRANSLATING.test(sentence))
  return (
    splitSpokenSentences(answer.trim().toLowerCase()).slice(0, 2).some(refuses) &&
    !splitSpokenSentences(`${source}\n${order}`.toLowerCase()).some(refuses)
  )
}

const DECLINE =
  /\b(?:declin|refus|reject|say no\b|absag|ablehn|sag\p{L}* (?:ab|nein)|rechaz|recus)|отка[жз]|거절|断[っり]|拒[绝絕]|ปฏิเสธ|từ chối/iu
/** Whoever says no, or speaks of a text. */
const IS_ABOUT_IT = new RegExp(`(?<!\\p{L})(?:${TEXT}|(?:no(?:pe)?|nein)(?:[,.!]|$))`, 'iu')
/** "Which text shall I translate?", "This text can't be translated." */
const IS_ABOUT_TRANSLATING = forSmallLetters(`^(?=.*(?:${TEXT}|${UNABLE})).*(?:${TRANSLATION})`)
