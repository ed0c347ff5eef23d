import { expect, test } from 'vitest'
import { cleanDictatedText } from './dictation-cleaner.ts'

test.each([
  ['  ', '  '],
  [' 음 ', '음'],
  ['음, 제 생각에는 좋아요', '제 생각에는 좋아요'],
  ['회의는, 음, 목요일이에요. 어, 기타 비용도 있어요', '회의는, 목요일이에요. 기타 비용도 있어요'],
  ['어 그 회의는 음 목요일이에요', '그 회의는 목요일이에요'],
  ['흠, 흠 없는 제품으로 보내 주세요', '흠 없는 제품으로 보내 주세요'],
  ['회의 아니 회의가 아니라 미팅 잡아 줘', '미팅 잡아 줘'],
  ['내일 아 아니 모레 만나요', '모레 만나요'],
  ['내일 어 아니 모레 만나요', '모레 만나요'],
  ['내일 두 시 아니 참 세 시에요', '내일 세 시에요'],
  ['그 그 사람은 그 그래서 왔어요', '그 사람은 그래서 왔어요'],
  ['저는 저는 내일 가요', '저는 내일 가요'],
  ['이거 하면은 돼', '이거 하면 돼'],
  ['예를 들자면은 이런 거', '예를 들자면 이런 거'],
  ['좋거든 요.', '좋거든요.'],
  ['pc를 켜', 'PC를 켜'],
  ['피씨가 느려요', 'PC가 느려요'],
  ['안녕이라고 영어로 타이핑을 했을 때 안녕이라고 타이핑하면', '안녕이라고 영어로 타이핑하면'],
  ['첫 줄\n둘째 줄', '첫 줄 둘째 줄'],
  ['um, I think so', 'I think so'],
  ['Um, please call me back', 'Please call me back'],
  ['I, um, think the, uh, plan is fine', 'I, think the, plan is fine'],
  ['It costs 5, uh, 6 dollars', 'It costs 5, 6 dollars'],
  ["It's, uh, Monday, uhm maybe", "It's, Monday, maybe"],
  ['Um, uh, the meeting is uh moved. Uh, sorry', 'The meeting is moved. Sorry'],
  ['Ring four two uh two one', 'Ring four two two one'],
  ['The the report, I mean your your report', 'The report, I mean your report'],
  ['I I think so', 'I think so'],
  ['Ähm, die Antwort kommt äh, öh, morgen', 'Die Antwort kommt morgen'],
  ['Euh, je pense que, heu, oui', 'Je pense que, oui'],
  ['Я, э-э, думаю', 'Я, думаю'],
  ['えーと、明日は雨です。', '明日は雨です。'],
  ['เอ่อ ผมคิดว่า', 'ผมคิดว่า'],
])('%j becomes %j', (dictated, cleaned) => {
  expect(cleanDictatedText(dictated, 'ko')).toBe(cleaned)
})

test.each([
  '책은 저기 있어요',
  '저기, 잠깐만요',
  'Das Haus von Frau Öhm ist groß',
  '공 일 공 이 이 삼 삼 번호는 010 1234 1234',
  '네 네 네, 어디 어디 갔어?',
  '천천히 천천히, 집 집마다',
  '그 내가 말한 거, 그 쓸데없는 말',
  '범인은 바로 그',
  '한 번 아니 두 번 말했어',
  '만 오천 원 아 아니 이만 원',
  '그 사람 아니 참 이상하네',
  '지하면은 어둡고 이면은 밝아요',
  '도착하거든 요 앞으로 와',
  '컴퓨터 앞에서 스시를 먹었어요',
  '피씨 가문',
  'He had had enough of Bora Bora, and that that is, is.',
  'The house I live in in Paris',
  'The The is a band',
  'Uh-huh, mm-hmm, hmm',
  'The UM and an ERM tool',
  'Um Jung-hwa and Dr. Um will come',
  '答えと考えを教えといて。それでええと思います',
])('%j stays', (dictated) => {
  expect(cleanDictatedText(dictated, 'ko')).toBe(dictated)
})

test('the words tell their language where the recogniser does not', () => {
  expect(cleanDictatedText('Um, please call me back')).toBe('Please call me back')
  expect(cleanDictatedText('Um, we are late for the train', 'auto')).toBe('We are late for the train')
})

test.each(['pt', 'portuguese', undefined])('"um" is a word in the language %s', (language) => {
  expect(cleanDictatedText('Um, dois, quero um café', language)).toBe('Um, dois, quero um café')
  expect(cleanDictatedText('Ça va\u00a0?', language)).toBe('Ça va\u00a0?')
})

test.each([
  ['下周三下午三点,请安排会议. 好吗?', '下周三下午三点，请安排会议。好吗？'],
  ['では,資料.pdfを送りますか?', 'では、資料.pdfを送りますか？'],
  ['サーバーに deploy したら Slackで 連絡して', 'サーバーにdeployしたらSlackで連絡して'],
  ['我们明天见 谢谢 OK 吗', '我们明天见，谢谢 OK 吗'],
  ['I met 田中さん, our guide, at the station', 'I met 田中さん, our guide, at the station'],
  ['美, 中 무역 협상', '美, 中 무역 협상'],
  ['午後三時, 第一会議室.', '午後三時、第一会議室。', 'ja'],
])('%j has the marks of its language', (dictated, written, language?: string) => {
  expect(cleanDictatedText(dictated, language)).toBe(written)
})
