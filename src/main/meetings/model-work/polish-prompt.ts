import { type Instruction, instructionFor } from '../../../shared/language/answer-language.ts'

const POLISH_PROMPT: Instruction = {
  ko: '이 전사록의 맞춤법, 띄어쓰기, 문장 부호를 고치고 추임새, 되풀이한 말, 말하다가 취소한 말을 빼세요. 나머지 단어와 말투, 각 줄 앞의 [MM:SS]와 화자는 그대로 두세요. 고친 줄만 쓰세요.',
  en: 'Correct the spelling and punctuation of this transcript, and leave out fillers and what was said twice or taken back. Keep its language, every other word, and the [MM:SS] and the speaker at the beginning of each line. Write only the corrected lines.',
}

export function buildPolishTranscriptPrompt(transcript: string, glossary = ''): string {
  return [instructionFor(transcript, POLISH_PROMPT), glossary.trim()].filter(Boolean).join('\n\n')
}
