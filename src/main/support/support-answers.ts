import type { SupportAnswer } from '../../shared/support/support.ts'

const CONFIDENCE = 0.95

const RULES: { words: string[]; answer: string; suggestedAction: SupportAnswer['suggestedAction'] }[] = [
  {
    words: ['마이크', '인식', '소리'],
    answer:
      '마이크 음성 인식이 되지 않을 때는 1) Windows [설정 > 개인 정보 및 보안 > 마이크]에서 Vyra Zared 권한이 허용되어 있는지 확인해 주세요. 2) Vyra 설정에서 올바른 입력 장치가 선택되어 있는지 확인해 주세요.',
    suggestedAction: 'open_audio_settings',
  },
  {
    words: ['cuda', 'gpu', '속도'],
    answer:
      'NVIDIA GPU CUDA 가속을 사용하려면 최신 NVIDIA 그래픽 드라이버(v535+)와 cuBLAS DLL이 설치되어 있어야 합니다. GPU 가속 시 Whisper 전사 속도가 5배 이상 향상됩니다.',
    suggestedAction: 'open_stt_settings',
  },
]

const GREETING =
  '안녕하세요! Vyra Zared 지원 도우미입니다. 마이크 설정이나 음성 인식 엔진 실행에 대해 물어보시면 바로 안내해 드릴게요.'

/** Fixed answers; no model is asked. */
export function answerSupportQuestion(question: string): SupportAnswer {
  const asked = question.toLowerCase()
  const rule = RULES.find(({ words }) => words.some((word) => asked.includes(word)))
  return rule
    ? { answer: rule.answer, confidence: CONFIDENCE, suggestedAction: rule.suggestedAction }
    : { answer: GREETING, confidence: CONFIDENCE }
}
