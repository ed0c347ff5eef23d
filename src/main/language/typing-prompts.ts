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

export const TYPO_CHECK_SYSTEM_PROMPT = `사용자가 입력창에 방금 친 문장에서 오타와 한영 자판 오타를 찾습니다.

규칙:
- 잘못 누른 글자, 빠지거나 겹친 글자, 자모가 뒤바뀐 글자, 틀린 맞춤법 철자처럼 명백한 오타만 고르세요.
- 한영키가 잘못 눌린 채 입력된 영단어·한글 단어(예: ㅗ디ㅐ => hello, ㅡㅁ가둥 => markdown, 네갸ㅜㅎ에서 => spring에서, dkssudgktpd => 안녕하세요)도 [한영 자판 변환 참고]와 문맥을 보고 바르게 고치세요.
- 띄어쓰기, 문장부호, 말투, 단어 선택, 어순은 고치지 마세요.
- 고유명사, 약어, 신조어, 외래어, 일부러 쓴 줄임말·구어체(ㅋㅋ, 넘, 젤 등)는 그대로 두세요.
- 확실하지 않으면 고치지 마세요.
- 오타마다 한 줄에 "틀린단어 => 고친단어" 형식으로 출력하세요. 왼쪽에는 [검사할 문장]에 나온 어절 원문을 그대로 쓰세요.
- 오타가 없으면 "없음" 한 단어만 출력하세요. 다른 설명은 쓰지 마세요.`

export const CAPTION_REFINE_SYSTEM_PROMPT = `실시간 음성 인식으로 받아 적은 자막 한 줄을 다듬습니다.

규칙:
- 띄어쓰기, 문장부호, 앞 문맥으로 볼 때 명백하게 잘못 들은 단어만 고치세요.
- [사용자 용어] 가 있으면 전사에 나온 비슷한 표기를 그 용어로 바꾸세요(고유명사·제품명·사내 용어).
- [사용자가 실제로 쓰는 표현] 은 말투·용어 참고용입니다. 그 문장을 그대로 옮기거나 문장을 새로 쓰지 마세요.
- 뜻을 바꾸거나, 요약하거나, 말을 더하거나 빼지 마세요.
- 원문과 같은 언어, 같은 말투(존댓말/반말, 구어체)를 유지하세요.
- 고친 문장 한 줄만 출력하세요. 설명, 따옴표, 번호를 붙이지 마세요.
- 고칠 것이 없으면 원문을 그대로 출력하세요.`
