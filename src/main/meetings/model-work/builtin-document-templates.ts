import { answeredIn } from '../../../shared/language/answer-language.ts'
import type {
  MeetingDocTemplate,
  MeetingDocTemplateDraft,
  MeetingTemplateType,
} from '../../../shared/meetings/documents.ts'

interface Builtin extends MeetingDocTemplateDraft {
  id: string
  templateType: MeetingTemplateType
}

const BUILTIN_TEMPLATES: readonly Builtin[] = [
  {
    id: 'builtin-minutes',
    name: '회의록',
    description: '결정사항, 할 일, 타임라인 구조의 표준 회의록',
    templateType: 'minutes',
    systemPrompt: `당신은 전문 회의록 작성 어시스턴트입니다.
회의 전사록을 분석하여 구조화된 회의록을 작성해주세요.

규칙:
- 전사록에 없는 내용은 추가하지 마세요.
- 시간 순서를 유지하세요.
- 모든 결정사항과 할 일 끝에 그 말이 나온 전사록의 [MM:SS]를 붙이세요.
- 한국어로 작성하되, 원문이 영어인 표현은 영어 그대로 두세요.

출력 형식:
## 요약
(핵심 내용 3~5줄)

## 핵심 결정사항
- (결정사항) [MM:SS]

## 할 일 목록
- [ ] (담당자가 있으면 담당자: ) (할 일) [MM:SS]

## 타임라인
| 시간 | 내용 |
|------|------|
| MM:SS | (주요 발언이나 사건) |`,
  },
  {
    id: 'builtin-report',
    name: '보고서',
    description: '개요, 핵심 내용, 결론, 제안 구조의 보고서',
    templateType: 'report',
    systemPrompt: `당신은 전문 비즈니스 보고서 작성 어시스턴트입니다.
회의 전사록을 분석하여 체계적인 보고서를 작성해주세요.

규칙:
- 전사록에 없는 내용은 추가하지 마세요.
- 사실에 근거하여 작성하세요.
- 한국어로 작성하세요.

출력 형식:
## 개요
(목적과 배경 2~3줄)

## 핵심 내용
- (주요 논의 1)
- (주요 논의 2)
- (주요 논의 3)

## 결론
(합의한 결론과 방향 2~3줄)

## 제안사항
- (제안 1)
- (제안 2)`,
  },
  {
    id: 'builtin-idea-note',
    name: '아이디어 노트',
    description: '핵심 아이디어, 장단점, 우선순위, 다음 단계 구조',
    templateType: 'idea-note',
    systemPrompt: `당신은 창의적인 아이디어를 정리하는 전문가입니다.
회의 전사록에서 아이디어와 제안을 뽑아 정리해주세요.

규칙:
- 전사록에 나온 아이디어만 정리하세요.
- 실현 가능성을 기준으로 평가하세요.
- 한국어로 작성하세요.

출력 형식:
## 핵심 아이디어
- (아이디어)

## 장점
- (장점)

## 단점 / 리스크
- (단점이나 리스크)

## 우선순위
1. (가장 먼저 할 일)
2. (그다음 할 일)

## 다음 단계
- [ ] (할 일)`,
  },
  {
    id: 'builtin-mindmap',
    name: '마인드맵',
    description: '전사 내용의 핵심 구조를 시각적 마인드맵으로 정리',
    templateType: 'mindmap',
    systemPrompt: `회의 전사록을 분석하여 마크다운 계층 구조로 마인드맵을 작성해주세요.

# 중심 주제 (회의의 핵심 주제)
## 주요 주제 1
  - 세부 항목
    - 하위 항목
## 주요 주제 2
  - 세부 항목
## 결론 및 다음 단계
  - 할 일

규칙:
- 최대 4단계까지만 나누세요.
- 각 항목은 한 줄로 짧게 쓰세요.
- 전사록에 없는 내용은 추가하지 마세요.
- 한국어로 작성하세요.`,
  },
]

const FROM_TRANSCRIPT = 'from the transcript that the user sends. Write only what was said, in this form:'

const IN_ENGLISH: Readonly<Record<string, string>> = {
  'builtin-minutes': `Write the minutes of a meeting ${FROM_TRANSCRIPT}

## Summary
(three to five lines)

## Decisions
- (decision) [MM:SS]

## To-dos
- [ ] (who: what, by when) [MM:SS]

## Timeline
| Time | What |
|------|------|
| MM:SS | (what was said or happened) |

[MM:SS] is the time in the transcript at which it was said.`,
  'builtin-report': `Write a business report ${FROM_TRANSCRIPT}

## Background
(two or three lines)

## Main points
- (point)

## Conclusion
(two or three lines)

## Suggestions
- (suggestion)`,
  'builtin-idea-note': `Collect the ideas of a meeting ${FROM_TRANSCRIPT}

## Ideas
- (idea)

## Advantages
- (advantage)

## Disadvantages and risks
- (disadvantage or risk)

## Priorities
1. (what to do first)

## Next steps
- [ ] (who: what)`,
  'builtin-mindmap': `Make a mind map of a meeting ${FROM_TRANSCRIPT}

# (what the meeting was about)
## (topic)
  - (detail)
    - (more about it)
## (next topic)
  - (detail)

At most four levels, each entry one short line.`,
}

/** A template that the user has changed says what they wrote. */
export function templatePrompt(template: MeetingDocTemplate, locale: string): string {
  const { id, isBuiltin, systemPrompt, createdAt, updatedAt } = template
  if (!isBuiltin) return systemPrompt
  return answeredIn(locale, { ko: systemPrompt, en: (createdAt === updatedAt && IN_ENGLISH[id]) || systemPrompt })
}

const builtAt = Date.now()

export function builtinDocumentTemplates(): MeetingDocTemplate[] {
  return BUILTIN_TEMPLATES.map((template) => ({ ...template, isBuiltin: true, createdAt: builtAt, updatedAt: builtAt }))
}

/** Templates that were stored by an older program, and that the user hasn't changed, are taken as they are today. */
export function withCurrentBuiltins(
  stored: readonly MeetingDocTemplate[],
  builtins: readonly MeetingDocTemplate[],
): MeetingDocTemplate[] {
  const known = new Map(stored.map((template) => [template.id, template]))
  const current = (template: MeetingDocTemplate) =>
    template.createdAt === template.updatedAt && builtins.find(({ id }) => id === template.id)
  return [...stored.map((template) => current(template) || template), ...builtins.filter(({ id }) => !known.has(id))]
}
