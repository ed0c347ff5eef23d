import { describe, expect, test } from 'vitest'
import { continuationsFrom, stemContinuationsFrom } from './continuations.ts'
import { PersonalNgramModel, predictPersonalContinuation } from './ngram-model.ts'
import { scoreCandidatePersonalization } from './personalization.ts'
import { buildQueryTerms, rankTwoHopGraphTargets, scoreRelatedNodes } from './related-sentences.ts'
import { extractTerms, jaccard, splitSentences, stemTerm } from './terms.ts'

test('terms are the stems that matter, most frequent first', () => {
  expect(extractTerms('회의에서 회의는 배포 일정을 정리했습니다')).toEqual(['회의', '배포', '일정', '정리'])
  expect(extractTerms('그리고 하지만 저는 합니다')).toEqual(['하지'])
  expect(['회의록을', '회의', '드립니다', 'api를'].map(stemTerm)).toEqual(['회의록', '회의', '드립니다', 'api를'])
  expect(extractTerms('สวัสดีครับวันนี้อากาศดี').length).toBeGreaterThan(1)
})

test('sentences and how much they share', () => {
  expect(splitSentences('3.5 버전 배포 완료. 네. 한마디')).toEqual(['3.5 버전 배포 완료'])
  expect(jaccard(['회의', '배포'], ['회의', '일정'])).toBeCloseTo(1 / 3)
  expect(jaccard([], ['a'])).toBe(0)
})

test('continuations follow the same words, or the same stems', () => {
  expect(continuationsFrom(['오늘 회의 자료 공유드립니다', '자료 공유드립니다'], '자료 공유')).toEqual(['드립니다'])
  expect(continuationsFrom(['Send the report', 'Send the rep home'], 'the rep')).toEqual(['ort', ' home'])
  expect(continuationsFrom(['abc def'], 'abc')).toEqual([])
  const sentence = '보고서 검토해서 금요일까지 전달하겠습니다'
  expect(stemContinuationsFrom([sentence], '보고서를 검토해서')).toEqual([' 금요일까지 전달하겠습니다'])
  expect(stemContinuationsFrom(['보고서를 검토'], '보고서 검토')).toEqual([])
})

test('related sentences: rare terms, the same application and recent use count more', () => {
  const node = (text: string, more = {}) => ({
    text,
    terms: extractTerms(text),
    count: 1,
    lastUsedAt: null,
    appName: null,
    ...more,
  })
  const terms = buildQueryTerms([{ text: 'budget meeting', weight: 2 }])
  const nodes = [node('weekly meeting'), node('meeting room'), node('budget draft'), node('holiday plans')]
  expect(scoreRelatedNodes({ terms }, nodes)[0]?.text).toBe('budget draft')
  expect(scoreRelatedNodes({ terms }, nodes)).toHaveLength(3)
  const here = [node('meeting room'), node('meeting hall', { appName: ' Mail ' })]
  expect(scoreRelatedNodes({ terms, appName: 'mail' }, here)[0]?.text).toBe('meeting hall')
})

test('two steps along the graph lead to what followed a neighbour', () => {
  const targets = rankTwoHopGraphTargets({
    firstHopEdges: [{ from: 'anchor', to: 'middle', kind: 'shares_terms', weight: 1 }],
    secondHopFollowEdges: [
      { from: 'middle', to: 'near', kind: 'follows', weight: 1 },
      { from: 'middle', to: 'nearer', kind: 'follows', weight: 9 },
      { from: 'elsewhere', to: 'far', kind: 'follows', weight: 99 },
    ],
    queryTerms: new Map(),
  })
  expect(targets).toEqual(['nearer', 'near'])
})

test('a candidate fits what was written before, and its register', () => {
  const score = (candidate: string, prefix = '') =>
    scoreCandidatePersonalization(candidate, { prefix, continuationHints: ['see you on Monday', 'see you'] })
  expect(score('see you')).toBeGreaterThan(score('never mind'))
  expect(score('갔어', '왔습니다')).toBe(-1.5)
  expect(score('갔습니다', '왔습니다')).toBe(0.8)
})

describe('the next word', () => {
  const learned = (...texts: string[]) => {
    const model = new PersonalNgramModel()
    for (const text of texts) model.addText(text)
    return (prefix: string) => {
      const { text, joint } = predictPersonalContinuation(model, prefix) ?? {}
      return text && `${joint}: ${text}`
    }
  }
  test('is offered on good evidence, the end of a word on less', () => {
    const predict = learned('오늘은 점심 먹자', '오늘은 점심 먹자', '오늘은 저녁 먹자')
    expect(['오늘은 ', '오늘은', '오늘은 점', '오늘은.', ''].map(predict)).toEqual([
      'separate: 점심 먹자',
      'separate: 점심 먹자',
      'attach: 심 먹자',
      undefined,
      undefined,
    ])
  })

  test('is found behind another particle, but not on a single occurrence', () => {
    const predict = learned('회의록을 정리해서 보냈어요', '회의록을 정리해서 올렸어요')
    expect(predict('회의록은 ')).toBe('separate: 정리해서')
    expect(predict('회의록을 정리해서 ')).toBeUndefined()
    expect(learned('Hello world')('WOR')).toBe('attach: ld')
  })

  test('is written as the user writes it, and goes on behind no comma and no whole word', () => {
    const greeting = 'Mit freundlichen Grüßen, Anna'
    const predict = learned(greeting, greeting, "J'aime l'homme", 'Do not', 'The sooner then')
    expect(['Mit freundlichen ', "Je vois l'", 'Oh no,', 'See the'].map(predict)).toEqual([
      'separate: Grüßen',
      'attach: homme',
      undefined,
      undefined,
    ])
  })
})
