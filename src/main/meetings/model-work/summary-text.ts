import type { Instruction } from '../../../shared/language/answer-language.ts'
import type { MeetingSummaryResult } from '../../../shared/meetings/summary.ts'

const MAX_TITLE_LENGTH = 60

export const SUMMARY_PROMPT: Instruction = {
  ko: `다음 회의 전사를 정확히 아래 형식으로 요약하세요.

## 요약
(핵심 내용, 최대 3줄) [MM:SS]

## 핵심 결정사항
- (결정 1) [MM:SS]
- (결정 2) [MM:SS]

## 할 일 목록
- [ ] (할 일 1) [MM:SS]
- [ ] (할 일 2) [MM:SS]

규칙:
- 전사에 [MM:SS] 타임스탬프가 있으면 모든 요약 문장, 결정사항, 할 일의 끝에 그 근거가 된 [MM:SS]를 붙이세요. 전사에 타임스탬프가 없으면 붙이지 마세요.
- 전사에 없는 내용은 쓰지 마세요.
- 전사가 비어 있거나 내용이 너무 적으면 "요약할 내용이 충분하지 않습니다"만 출력하세요.`,
  en: `Sum up the meeting whose transcript the user sends, in this form:

## Summary
(three lines at most) [MM:SS]

## Decisions
- (decision) [MM:SS]

## To-dos
- [ ] (who does what by when) [MM:SS]

Write only what was said. End each line with the time of the line that it comes from, if the transcript has times.`,
}

export function parseSummary(markdown: string): Pick<MeetingSummaryResult, 'summary' | 'decisions' | 'actionItems'> {
  const parsed = { summary: '', decisions: [] as string[], actionItems: [] as string[] }
  for (const section of markdown.split(/^## /m)) {
    const [first = '', ...lines] = section.trim().split('\n')
    const heading = first.trim().toLowerCase()
    const items = (marker: RegExp) =>
      lines.filter((line) => line.trim().startsWith('-')).map((line) => line.replace(marker, '').trim())
    if (/요약|summary/.test(heading)) parsed.summary = lines.join('\n').trim()
    else if (/결정|decision/.test(heading)) parsed.decisions.push(...items(/^-\s*/))
    else if (/할 일|action|to-?do/.test(heading)) parsed.actionItems.push(...items(/^-\s*\[[ x]?\]\s*/))
  }
  return parsed
}

export function toSafeFilenameSegment(title: string | null | undefined, fallback: string): string {
  const safe = [...(title?.trim() || fallback).replace(/[\p{Cc}\\/:*?"<>|%]/gu, '-')]
  return safe.slice(0, MAX_TITLE_LENGTH).join('').trim() || fallback
}
