const DIARIZATION_CONTEXT_OPEN = '[이전 조각 끝부분 — 화자 번호를 이어 쓰기 위한 참고입니다. 다시 출력하지 마세요]'
const DIARIZATION_CONTEXT_CLOSE = '[/이전 조각 끝부분]'

/** "화자 N" for every number in the text, in ascending order. */
export function extractSpeakerLabels(text: string): string[] {
  const numbers = [...text.matchAll(/화자\s*(\d+)/g)].map((found) => Number(found[1]))
  return [...new Set(numbers)].sort((one, other) => one - other).map((number) => `화자 ${number}`)
}

export function lastLines(text: string, count: number): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(-count)
}

/** Shows the model how the piece before ended, so that the same person keeps the same number. */
export function buildDiarizationChunkInput(piece: string, tail: readonly string[]): string {
  if (tail.length === 0) return piece
  return [DIARIZATION_CONTEXT_OPEN, ...tail, DIARIZATION_CONTEXT_CLOSE, '', piece].join('\n')
}

export function diarizationContinuityHint(labels: readonly string[]): string {
  if (labels.length === 0) return ''
  return `\n앞부분에서 이미 ${labels.join(', ')} 로 표시했습니다. 같은 사람에게는 같은 번호를 이어 쓰고, 새 사람에게만 다음 번호를 주세요.`
}

/** Some models repeat what they were only to look at. */
export function stripEchoedContext(answer: string, tail: readonly string[]): string {
  if (tail.length === 0) return answer.trim()
  const echoes = new Set([DIARIZATION_CONTEXT_OPEN, DIARIZATION_CONTEXT_CLOSE, ...tail])
  return answer
    .split('\n')
    .filter((line) => !echoes.has(line.trim()))
    .join('\n')
    .trim()
}
