import { expect, test } from 'vitest'
import { embed } from '../../../outside/model-server/answers.ts'
import { ENGLISH_EXAMPLES, KOREAN_EXAMPLES } from './example-texts.ts'
import { closenessOf, matterOfQuestion, measureScale } from './model-scale.ts'
import { similarityOf } from './ranking.ts'
import { isRelevant, weighWords } from './relevance.ts'
import { packVector, unitVector } from './vectors.ts'

const GARDEN = 'Tomatoes want a warm and sunny bed in the garden. Water them early in the morning.'
const RENT = '월세는 매달 다섯째 날까지 집주인의 계좌로 보내야 합니다. 늦으면 연체료가 붙습니다.'

/** Models differ in what all their texts have in common, and in the languages that they know. */
const MODELS: Record<string, (text: string) => number[]> = {
  'whose similarities reach from 0 to 1': embed,
  'that finds all texts alike': (text) => embed(text).map((value, index) => value + (index < 100 ? 0.3 : 0)),
  'that knows no Korean': (text) => embed(text.replace(/\p{Script=Hangul}+/gu, 'unknown')),
}

test.each(Object.entries(MODELS))('passages are told apart with a model %s', async (_, model) => {
  const scale = await measureScale(async (texts) => texts.map(model))
  const judge = (question: string, text: string) => {
    const words = weighWords(question, 1, (word) => Number(text.toLowerCase().includes(word)))
    const asked = { text: question, vector: unitVector(model(question)), words }
    return isRelevant(asked, { text, vector: packVector(model(text)) }, scale)
  }
  expect(judge('When do I water the tomatoes?', GARDEN)).toBe(true)
  expect(judge('월세는 언제까지 보내나요?', RENT)).toBe(true)
  expect(judge('What should Farida do?', 'Present: Ines, Tom and Farida. The pool is too small.')).toBe(true)
  for (const question of ['Who scored twice yesterday?', '축구는 누가 이겼어?', 'How tall is the Eiffel Tower?']) {
    expect([judge(question, GARDEN), judge(question, RENT)], question).toEqual([false, false])
  }
})

test('an answer in another language is closer than what is only in the same one', async () => {
  const question = '토마토에 물은 언제 주나요?'
  const inEnglish = new Map([[question, 'When do I water the tomatoes?']])
  for (const [index, { question: asked, passage }] of KOREAN_EXAMPLES.entries()) {
    inEnglish.set(asked, ENGLISH_EXAMPLES[index]?.question ?? '').set(passage, ENGLISH_EXAMPLES[index]?.passage ?? '')
  }
  const model = (text: string) => {
    const isKorean = /[가-힣]/.test(text)
    return embed(inEnglish.get(text) ?? text).map((value, place) => value + (place < 300 === isKorean ? 0.1 : 0))
  }
  const scale = await measureScale(async (texts) => texts.map(model))
  const [garden = 0, rent = 0] = [GARDEN, RENT].map((text) =>
    closenessOf(
      scale,
      { text: question, vector: unitVector(model(question)) },
      { text, vector: packVector(model(text)) },
    ),
  )
  expect(garden).toBeGreaterThan(1)
  expect(rent).toBeLessThan(0.5)
  const matter = matterOfQuestion(scale, unitVector(model(question)))
  const [near = 0, far = 0] = [GARDEN, RENT].map((text) => similarityOf(matter, packVector(model(text))))
  expect(near).toBeGreaterThan(far)
})

test('a name tells more in a passage of another language', () => {
  const range = { unrelated: 0, related: 1, canTell: true }
  const view = { questionCentre: [0, 0], passageCentre: [0, 0], languages: [] }
  const words = new Map(['farida', 'muss', 'machen'].map((word) => [word, 0.8]))
  const question = { text: 'Was muss Farida noch machen?', vector: unitVector([1, 0]), words }
  const isFound = (text: string) =>
    isRelevant(question, { text, vector: packVector([0.3, 0.95]) }, { ...view, ranges: [range, range, range] })
  expect(isFound('Farida is going to order the new readers for the office.')).toBe(true)
  expect(isFound('Farida ist heute nicht da, und das Wetter ist gut.')).toBe(false)
})

test('a passage in another writing, and one for a translated question, has to be closer than others', () => {
  const range = { unrelated: 0, related: 1, canTell: true }
  const scale = { questionCentre: [0, 0], passageCentre: [0, 0], languages: [], ranges: [range, range, range] as const }
  const isClose = (likeness: number, text: string, isTranslated = false) => {
    const question = { text: 'Which wine goes with fish?', vector: unitVector([1, 0]), words: new Map(), isTranslated }
    const vector = packVector([likeness, Math.sqrt(1 - likeness ** 2)])
    return isRelevant(question, { text, vector }, { ...scale, ranges: [...scale.ranges] })
  }
  expect([isClose(0.65, GARDEN), isClose(0.65, RENT), isClose(0.65, GARDEN, true)]).toEqual([true, false, false])
  expect([isClose(0.95, RENT), isClose(0.95, GARDEN, true)]).toEqual([true, true])
})
