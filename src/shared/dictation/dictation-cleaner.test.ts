import { expect, test } from 'vitest'
import { cleanDictatedText } from './dictation-cleaner.ts'

test.each([
  ['  ', '  '],
  [' 음 ', '음'],
  ['어 그', '어 그'],
  ['어 그 회의 자료 보내 줘', '회의 자료 보내 줘'],
  ['좋아요 음', '좋아요 음'],
  ['회의 아니 회의가 아니라 미팅 잡아 줘', '미팅 잡아 줘'],
  ['내일 아 아니 모레 만나요', '모레 만나요'],
  ['그 내가 말한 거', '내가 말한 거'],
  ['그 사람한테 물어봐', '그 사람한테 물어봐'],
  ['회의 회의 시작', '회의 시작'],
  ['천천히 천천히 말해', '천천히 천천히 말해'],
  ['네 네 네', '네 네'],
  ['번호는 010 1234 1234', '번호는 010 1234 1234'],
  ['이거 하면은 돼', '이거 하면 돼'],
  ['예를 들자면은 이런 거', '예를 들어 이런 거'],
  ['pc를 켜', 'PC를 켜'],
  ['피씨가 느려요', 'PC가 느려요'],
  ['스시가 맛있어', '스시가 맛있어'],
  ['키보드로 치면 스시가 멈춰', '키보드로 치면 PC가 멈춰'],
  ['um, I think so', 'I think so'],
  ['Uh-huh, uh, mm-hmm', 'Uh-huh, mm-hmm'],
  ['안녕이라고 영어로 타이핑을 했을 때 안녕이라고 타이핑하면', '안녕이라고 영어로 타이핑하면'],
  ['첫 줄\n둘째 줄', '첫 줄 둘째 줄'],
])('%j becomes %j', (dictated, cleaned) => {
  expect(cleanDictatedText(dictated)).toBe(cleaned)
})

test.each([
  ['en', 'quero café', 'nous allons'],
  ['en_us', 'quero café', 'nous allons'],
  ['english', 'quero café', 'nous allons'],
  ['Korean', 'quero café', 'nous allons'],
  ['pt', 'quero um café', 'nous nous allons'],
  ['portuguese', 'quero um café', 'nous nous allons'],
])('"um" and a doubled word in the language %s', (language, withoutFiller, withoutDouble) => {
  expect(cleanDictatedText('quero um café', language)).toBe(withoutFiller)
  expect(cleanDictatedText('nous nous allons', language)).toBe(withoutDouble)
})
