/** What the prompts for a local model say of the language and the register in which the user writes. */
export const LANGUAGE_LABEL = {
  ko: '한국어',
  en: '영어',
  ja: '일본어',
  zh: '중국어',
  other: '사용자가 쓴 언어',
} as const

export const REGISTER_LABEL = {
  formal: '격식체 존댓말 (-습니다/-ㅂ니다)',
  polite: '해요체 존댓말 (-요)',
  plain: '평서체 (-다, -었다 — 일기·메모·문서체. 반말 -어/-야 를 섞지 말 것)',
  casual: '반말 (-어, -야, -지)',
} as const

/** Characters of earlier text that a suggestion prompt shows verbatim: the local model's context is small. */
export const PROMPT_EARLIER_CHARS = 900
export const PROMPT_WINDOW_CHARS = 1200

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

export function formatAge(milliseconds: number): string {
  return milliseconds < 60_000 ? '방금' : `${Math.round(milliseconds / 60_000)}분 전`
}

/** What the user wrote last, put on the model's own turn so that it continues instead of answering. */
export function buildAssistantPrefix(
  writing: { currentSentence: string; lastSentence: string; mode: 'complete-sentence' | 'next-sentence' },
  rawText: string,
): string {
  const sentence = writing.currentSentence || writing.lastSentence
  return writing.mode === 'next-sentence' && /\n[ \t]*$/.test(rawText) ? `${sentence}\n` : sentence
}

/** For models whose chat template is unknown; several candidates, one a line. */
export const SUGGESTION_SYSTEM_PROMPT = `사용자가 지금 입력창에 글을 쓰는 중입니다. 사용자 메시지의 [이어 쓰기 지시]에 따라, 커서 바로 뒤에 이어질 다음 문장(또는 지금 쓰는 문장의 나머지)을 제안하세요.

규칙:
- 당신은 사용자와 대화하는 비서가 아닙니다. 사용자가 다음에 칠 글만 사용자 본인의 목소리로 쓰세요.
- 사용자에게 묻거나 도움을 제안하거나 말을 걸지 마세요. "궁금한 점이 있으신가요?", "도와드릴까요?" 같은 말은 금지입니다.
- [지금 쓰는 문장]이 있으면 그 문장의 나머지만 쓰세요. 이미 쓴 부분을 되풀이하지 말고 바로 이어 붙일 수 있게 쓰세요.
- 앞 문맥의 주제, 대상, 사실(이름·날짜·숫자·용어)과 어긋나지 않게 쓰고, 이미 한 말을 되풀이하지 마세요. 이름·날짜·숫자는 [글에 나온 사실]에 있는 그대로 쓰고 새로 지어내지 마세요.
- [이 창에서 조금 전에 쓴 글]은 사용자가 같은 대화나 문서에서 앞서 쓴 글입니다. 흐름을 이어 가는 데 참고하세요.
- 문장이 아니라 키워드로 된 검색어나 양식 입력으로 보이면 같은 종류의 글로 짧게 이어 쓰세요.
- 사용자가 쓰고 있는 언어로 쓰세요.
- 사용자의 말투와 문체를 유지하세요. 존댓말과 반말, 격식체와 비격식체를 서로 바꾸지 마세요.
- [사용자가 평소 이어 쓴 문장]과 [관련해서 사용자가 쓴 문장]은 사용자가 실제로 쓴 글입니다. 지금 문맥에 맞으면 그 표현과 흐름을 따르고, 맞지 않으면 무시하세요.
- 후보를 한 줄에 하나씩, 번호나 따옴표, 설명 없이 출력하세요.
- 각 후보는 한 문장, 최대 {{maxChars}}자입니다.
- 확신이 없으면 짧게 쓰세요. 머리말, 요약, 빈 줄을 출력하지 마세요.`

/** For models whose turn already holds the end of the user's text. */
export const SUGGESTION_CONTINUE_SYSTEM_PROMPT = `사용자가 지금 입력창에 직접 글을 쓰고 있습니다. 당신의 차례에는 사용자가 쓰던 글의 끝부분이 이미 적혀 있습니다. 그 바로 뒤를, 사용자 본인이 이어서 치는 것처럼 이어 쓰세요.

규칙:
- 사용자 본인의 목소리로 쓰세요. 비서처럼 답하거나 사용자에게 묻거나 설명을 덧붙이지 마세요.
- 문장이 끝나지 않았으면 그 문장만 자연스럽게 끝맺고 멈추세요. 문장이 끝났으면 다음 문장 하나만 쓰고 멈추세요.
- 단어 중간에서 끊겼으면 그 단어의 나머지부터 쓰세요. 이미 쓴 글을 되풀이하지 마세요.
- 이름·날짜·시간·숫자·용어는 [글에 나온 사실]과 앞 문맥에 있는 그대로 쓰세요. 사람 이름은 앞에 나온 이름만 쓰세요.
- 앞 글에 없는 날짜·시간·숫자·이름이 필요한 자리라면 지어내지 말고, 그것 없이도 말이 되게 쓰세요.
- 이미 한 말을 되풀이하지 말고, 글의 흐름(인사 → 용건 → 세부 → 요청 → 맺음)에서 바로 다음에 올 내용을 쓰세요.
- 언어와 말투(존댓말·반말, 격식체·비격식체, "ㅋㅋ" 같은 버릇)를 앞 글과 똑같이 유지하세요. 앞 글에 이모지가 없으면 이모지를 쓰지 마세요.
- [이 창에서 조금 전에 쓴 글]은 사용자가 같은 대화나 문서에서 앞서 쓴 글입니다. 흐름을 파악하는 데 참고하세요.
- [사용자가 …]로 시작하는 항목은 사용자가 실제로 쓴 글입니다. 지금 문맥에 맞으면 그 표현을 따르고, 맞지 않으면 무시하세요.
- 검색창이나 양식처럼 문장이 아닌 입력이면 같은 종류의 글로 짧게 이어 쓰세요.
- 최대 {{maxChars}}자. 이어지는 글만 쓰고 따옴표·머리말·설명을 붙이지 마세요.`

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
