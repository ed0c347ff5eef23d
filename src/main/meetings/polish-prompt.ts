import { type Instruction, instructionFor } from '../../shared/language/answer-language.ts'

const POLISH_TRANSCRIPT_RULES = `다음 음성 전사록을 회의록에 어울리는 문장으로 다듬어주세요.

## 반드시 지킬 것
- 추임새("음", "어", "그", "아", "뭐" 등), 말하다 고쳐 말한 부분("A 아니 A가 아니라 B" → "B"), 군더더기 말, 같은 뜻의 반복을 제거하세요.
- **아래 "[사용자 용어]"나 "[사용자가 자주 쓰는 용어]"에 있는 이름·제품명·사내 용어가 전사에 조금 다르게 적혀 있고 문맥상 그 단어가 확실하면, 그 표기로 고치세요.**
- 이미 맞게 적힌 용어는 건드리지 마세요.
- 반대로 일반 명사, 부사, 조사, 어미는 근거 없이 다른 말로 바꾸지 마세요. 소리가 비슷하다는 이유만으로 단어를 바꾸면 문장이 망가집니다.
- 확신이 없으면 원문을 그대로 두세요.
- 화자의 말투(반말·존댓말), 의미, 내용을 바꾸지 마세요. 타임스탬프 "[MM:SS]"와 "[화자 N]" 같은 화자 표시는 그대로 유지하세요.
- "[사용자가 실제로 쓰는 표현]"은 말투와 용어를 참고하는 용도입니다. 그 문장을 베끼지 마세요.
- 원문에 없는 화자 표시("[화자 N]", "[SPEAKER_01]" 등)나 타임스탬프를 새로 붙이지 마세요. 원문에 있는 것만 유지하세요.
- 추임새를 지우는 것 말고는 어떤 단어도 다른 단어로 바꾸지 마세요. 위의 사용자 용어와, 문장의 뜻이 통하지 않는 오인식만 예외입니다.
- "거의", "대부분", "아직"처럼 뜻을 한정하는 말을 빼지 마세요.
- 군더더기로 쓰인 "이제", "그", "약간"도 제거하세요. 시간을 뜻하는 "이제"는 남기세요.
- 조사 없이 쉼표로 끊긴 단어들은 자연스러운 한 문장으로 이으세요.
- 지워도 되는 것은 "음", "어", "아", "그", "저", "뭐", "약간", 군더더기 "이제", 말하다 끊고 고쳐 말한 부분, 반복된 단어뿐입니다. 이 목록에 없는 단어는 빼거나 바꾸지 마세요.
- 잘못 다듬은 예: 원문 "사실 거의 근간이라고"를 "사실 근간이라고"로 줄이면 뜻이 달라집니다. "거의"는 남겨야 합니다.`

const POLISH_PROMPT: Instruction = {
  ko: POLISH_TRANSCRIPT_RULES,
  en: 'Correct the spelling and punctuation of this transcript, and leave out fillers and what was said twice or taken back. Keep its language, every other word, and the [MM:SS] and the speaker at the beginning of each line. Write only the corrected lines.',
}

export function buildPolishTranscriptPrompt(transcript: string, glossary = ''): string {
  return [instructionFor(transcript, POLISH_PROMPT), glossary.trim()].filter(Boolean).join('\n\n')
}
