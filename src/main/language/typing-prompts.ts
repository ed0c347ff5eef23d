import type { Instruction } from '../../shared/language/answer-language.ts'

const SEARCH_CONTEXT = /google|naver|네이버|daum|다음 검색|bing|duckduckgo|youtube|검색|search/i

/** Whether the text is a query typed into a search page rather than a sentence. */
export function looksLikeSearchInput(
  request: { appName?: string | null; windowTitle?: string | null },
  rawText: string,
): boolean {
  const text = rawText.trim()
  if (/[.!?。\n@/]/.test(text)) return false
  const place = `${request.appName ?? ''} ${request.windowTitle ?? ''}`
  return text.length >= 1 && text.length <= 60 && SEARCH_CONTEXT.test(place)
}

/**
 * What a model is told whose turn already holds the end of the user's text. A change of the headings belongs into
 * `INSTRUCTION_ECHO`, which keeps them out of suggestions.
 */
export const SUGGESTION_PROMPTS = {
  ko: {
    system:
      '사용자가 글을 쓰고 있고, 당신의 차례에 그 글의 끝부분이 있습니다. 사용자 본인처럼 바로 뒤를 이어 쓰세요. 쓰던 문장을 끝맺거나 다음 문장 하나를 쓰고 멈추세요. 말투를 유지하고 이름·날짜·숫자를 지어내지 마세요. 최대 {{maxChars}}자.',
    search: '검색어입니다. 키워드 몇 개만 이어 쓰세요.',
    app: '[현재 앱]',
    opening: '[글의 첫머리]',
    facts: '[글에 나온 사실]',
    recent: '[조금 전에 쓴 글]',
    suffix: '[커서 뒤의 글]',
    hints: '[사용자가 전에 쓴 문장]',
    avoid: '[이미 제안한 문장]',
  },
  en: {
    system:
      "The user is writing a text, and your turn holds the end of it. Go on right behind it as the user would: finish the sentence, or write the next one, then stop. Keep the text's language and tone, and invent no names, dates or numbers. At most {{maxChars}} characters.",
    search: 'It is a search: add a few keywords only.',
    app: '[Application]',
    opening: '[Beginning of the text]',
    facts: '[Facts in the text]',
    recent: '[Written a little earlier]',
    suffix: '[Text behind the caret]',
    hints: '[Sentences the user wrote before]',
    avoid: '[Suggested already]',
  },
} as const

/** For a sentence, and what may help: the text before it, and what its letters are on the other keyboard. */
export const TYPO_CHECK_PROMPTS: Instruction<Record<'system' | 'before' | 'sentence' | 'hints', string>> = {
  ko: {
    system:
      '[검사할 문장]에서 잘못 친 글자, 빠지거나 겹친 글자, 틀린 맞춤법, 한영 자판 오타(예: ㅗ디ㅐ => hello, dkssud => 안녕)처럼 명백한 오타만 찾으세요. 띄어쓰기, 문장 부호, 말투, 단어 선택, 이름, 줄임말은 고치지 마세요. 오타마다 한 줄에 "틀린단어 => 고친단어"로 쓰고, 없으면 "없음"만 쓰세요.',
    before: '[앞 문맥]',
    sentence: '[검사할 문장]',
    hints: '[한영 자판 변환 참고]',
  },
  en: {
    system:
      'Find only the obvious typing mistakes in the [Sentence]: wrong, missing or doubled letters, misspelt words, and words typed on the other keyboard (ㅗ디ㅐ => hello, dkssud => 안녕). Leave punctuation, wording, names and abbreviations alone. Write each on a line as "wrong => right", or only "none".',
    before: '[Before it]',
    sentence: '[Sentence]',
    hints: '[On the other keyboard]',
  },
}

export const CAPTION_REFINE_PROMPTS: Instruction<Record<'system' | 'before' | 'line', string>> = {
  ko: {
    system:
      '[다듬을 자막]의 띄어쓰기, 문장 부호, 명백히 잘못 들은 단어만 고치세요. 뜻과 말투는 그대로 두고, 고친 한 줄만 쓰세요. 고칠 것이 없으면 그대로 쓰세요.',
    before: '[앞 문맥]',
    line: '[다듬을 자막]',
  },
  en: {
    system:
      'Correct only the punctuation and obviously misheard words of the [Caption]. Keep its language, meaning and tone. Write only the corrected line, or the same line if nothing is wrong.',
    before: '[Before it]',
    line: '[Caption]',
  },
}
