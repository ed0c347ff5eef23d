import { expect, test } from 'vitest'
import { cleanDictatedText } from './dictation-cleaner.ts'

test.each([
  ['  ', '  '],
  [' 음 ', '음'],
  ['음, 제 생각에는 좋아요', '제 생각에는 좋아요'],
  ['어 음 저는 괜찮아요', '저는 괜찮아요'],
  ['회의는, 음, 목요일이에요', '회의는, 목요일이에요'],
  ['음 회의는 어 네 시예요', '회의는 네 시예요'],
  ['어 그러니까 음 내일 가요', '그러니까 내일 가요'],
  ['내일은 아 비가 와요. 어어어 그러니까 결과는 음 모레 드릴게요', '내일은 비가 와요. 그러니까 결과는 모레 드릴게요'],
  ['오늘 음 세 시에, 저희가 어 계약을 했습니다', '오늘 세 시에, 저희가 계약을 했습니다'],
  ['음, 가격이 조금 비싸요. 문제는 음 담당자에게 물어보세요', '가격이 조금 비싸요. 문제는 담당자에게 물어보세요'],
  ['회의 아니 회의가 아니라 미팅 잡아 줘', '미팅 잡아 줘'],
  ['내일 아 아니 모레 만나요', '모레 만나요'],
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
  ['I, um, think the, uh, plan is fine', 'I think the plan is fine'],
  ["I think it's, um, fine", "I think it's fine"],
  ["It's, uh, Monday, uhm maybe", "It's Monday, maybe"],
  ['Um, uh, the meeting is uh moved. Uh, sorry', 'The meeting is moved. Sorry'],
  ["The 'uh' the contract needs 'um' needs a change", 'The contract needs a change'],
  ['Ring four two uh two one', 'Ring four two two one'],
  ['The the report, I mean your your report', 'The report, I mean your report'],
  ['I I think so', 'I think so'],
  ['Ähm, ich weiß, äh, dass du, öh, kommst', 'Ich weiß, dass du kommst'],
  ['Euh, je pense que, heu, oui', 'Je pense que oui'],
  ['Я, э-э, думаю', 'Я думаю'],
  ['Nein, äh, morgen', 'Nein, morgen'],
  ['Wir, ähm, wir kommen morgen', 'Wir kommen morgen'],
  ['えーと、明日は雨です。', '明日は雨です。'],
  ['えーっとですね、会議は三時です。', '会議は三時です。'],
  ['那个呃我觉得可以', '那个我觉得可以'],
  ['เอ่อ ผมคิดว่า', 'ผมคิดว่า'],
])('%j becomes %j', (dictated, cleaned) => {
  expect(cleanDictatedText(dictated, 'ko')).toBe(cleaned)
})

test.each([
  '책은 저기 있어요',
  '저기, 잠깐만요',
  '어 그 회의 자료 보내 줘',
  '어 그래요? 아 진짜요? 음 좋아요',
  '음 좋네요. 음, 한 잔 할래? 음 냄새 좋다',
  '동생이 음 하고 웃었어요',
  '그 말을 듣고 아 비가 오는구나 했어요',
  '민수가 어 하고 놀랐어요',
  '비가 와 아 우산 없는데',
  '음 높이가 달라요',
  '떨리는 음 때문에',
  '아아 한 잔 주세요',
  'Das Wort äh ist kurz',
  'Das Haus von Frau Öhm ist groß',
  '접시에 흠 자국이 없고 성격도 흠 잡을 데가 없어요',
  '어, 알겠어. 아 맞다, 내일이지',
  '말이란 아 다르고 어 다르다',
  '높은 음, 낮은 음 모두 좋아요 음',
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
  'Uh-huh, uh oh, mm-hmm, hmm',
  'The UM and an ERM tool, 5 um thick',
  'People say um too often',
  'My name is Um Jung-hwa',
  '答えと考えを教えといて。それでええと思います',
  'Um Jung-hwa and Dr. Um will come',
])('%j stays', (dictated) => {
  expect(cleanDictatedText(dictated, 'ko')).toBe(dictated)
})

test('the words tell their language where the recogniser does not', () => {
  expect(cleanDictatedText('Um, we are late for the train', 'auto')).toBe('We are late for the train')
})

test.each(['pt', 'portuguese', undefined])('"um" is a word in the language %s', (language) => {
  expect(cleanDictatedText('quero um café', language)).toBe('quero um café')
  expect(cleanDictatedText('Ça va\u00a0?', language)).toBe('Ça va\u00a0?')
})

test.each([
  ['Le billet coûte 12,50€, soit 2,5% de plus.', 'fr', 'Le billet coûte 12,50 €, soit 2,5 % de plus.'],
  ['Das ist 100%ig richtig und kostet 5€.', 'german', 'Das ist 100%ig richtig und kostet 5 €.'],
  ['It grew by 5%.', 'en', 'It grew by 5%.'],
])('%j in "%s" has the blanks of its language', (dictated, language, written) => {
  expect(cleanDictatedText(dictated, language)).toBe(written)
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
