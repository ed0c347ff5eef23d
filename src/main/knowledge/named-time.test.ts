import { expect, test } from 'vitest'
import { datesMeantBy } from './named-time.ts'

const WEDNESDAY = new Date(2026, 2, 18)

test.each([
  [
    'march 13',
    'march 16',
    [
      'What happened last Friday?',
      'Was war letzten Freitagabend?',
      'Que s’est-il passé vendredi dernier ?',
      '¿Qué pasó el viernes?',
      'O que decidimos na sexta?',
      'О чём говорили в пятницу?',
      '지난주 금요일 회의',
      '先週の金曜日に何がありましたか？',
      '上个星期五发生了什么？',
      '上週五發生了什麼？',
      'วันศุกร์ที่แล้วเกิดอะไรขึ้น',
      'Thứ sáu tuần trước họp gì?',
      'Who called five days ago?',
      'Что сказали 13 марта?',
      'What was said on Friday, March 13th?',
    ],
  ],
  [
    'march 3',
    'march 13',
    [
      'What did we discuss two weeks ago?',
      'Was haben wir vor zwei Wochen besprochen?',
      'De quoi avons-nous parlé il y a deux semaines ?',
      '¿De qué hablamos hace 2 semanas?',
      'Sobre o que falamos há duas semanas?',
      'Что мы обсуждали две недели назад?',
      '지지난주에 뭘 논의했지?',
      '二週間前に何を話し合いましたか？',
      '两个星期前我们讨论了什么？',
      '兩週前我們討論了什麼？',
      'สองสัปดาห์ก่อนเราคุยเรื่องอะไร',
      'Hai tuần trước chúng ta bàn gì?',
    ],
  ],
  ['januar', 'märz', ['What was new in January?', 'Что было в январе?', 'เดือนมกราคมมีอะไร', 'Tháng một?', '一月?']],
  ['mai', 'märz', ['What happened in May?', 'Что будет в мае?']],
])('%s is meant, and not %s, by questions in many languages', (meant, other, questions) => {
  const isWrong = (question: string) => {
    const dates = datesMeantBy(question, WEDNESDAY)
    return !dates.includes(meant) || dates.includes(other)
  }
  expect(questions.filter(isWrong)).toEqual([])
})

test('a question without a time means none', () => {
  const questions = ['When may I start?', 'Wie viele Tage Urlaub habe ich?', 'What did Marcel say a few days ago?']
  expect(questions.flatMap((question) => datesMeantBy(question, WEDNESDAY))).toEqual([])
})
