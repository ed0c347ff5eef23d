import { expect, test } from 'vitest'
import { acceptAnswer, acceptPolished } from './model-answers.ts'

test.each([
  ['the total comes to twelve hundred and fifty dollars plus tax', 'The total comes to $1,250 plus tax.'],
  ['so the meeting is at 3 no wait at 4:30 on wednesday', 'The meeting is at 4:30 on Wednesday.'],
  ['first call the bank second pay the rent', '1. Call the bank\n2. Pay the rent'],
  ['삼월 십오일 오후 두 시 반에 강남역에서 만나요', '3월 15일 오후 2시 30분에 강남역에서 만나요.'],
  ['das treffen ist um drei nein um halb fünf im raum zweihundertfünf', 'Das Treffen ist um 16:30 Uhr im Raum 205.'],
  [
    'あのなんか最近ちょっと疲れてるっていうか眠れないんですよね',
    '最近ちょっと疲れているというか、眠れないんですよね。',
  ],
  ['ну в общем сервер упал в два часа ночи', 'Сервер упал в 2 часа ночи.'],
  ['oh one seven one', '0171'],
  ['i not know where is he', "I don't know where he is."],
  ['anna thanks for the report i will read it tonight', 'Anna,\n\nThanks for the report. I will read it tonight.'],
  ['hey team, i pushed the fix to the server', 'Hi everyone,\n\nI pushed the fix to the server.'],
  ['깃허브 링크: 내일 오전에 보내 드릴게요', 'GitHub 링크: 내일 오전에 보내 드릴게요.'],
  ['투두 우유랑 계란이랑 빵 사기', 'TODO: 우유랑 계란이랑 빵 사기'],
  ['note: buy milk and bread on the way home', 'Note – buy milk and bread on the way home.'],
  ['um here is the report that you asked for', 'Here is the report that you asked for.'],
])('a text that is only written better is taken: %s', (said, polished) => {
  expect(acceptPolished(said, polished)).toBe(polished)
  for (const leadIn of ['Here is the corrected text: ', 'Sure, I have corrected it.\n\n', '改正后的文字：']) {
    expect(acceptPolished(said, leadIn + polished)).toBe(polished)
  }
})

const SAID = 'Can you send me the the report from last week? We meet at 10.'
test.each([
  ['an answer', 'I can send you the report from last week. We meet at 10.'],
  ['a refusal', "I'm sorry, but I can't assist with that."],
  ['a translation', 'Kannst du mir den Bericht von letzter Woche schicken? Wir treffen uns um 10 Uhr.'],
  ['another number', 'Can you send me the report from last week? We meet at 11.'],
  ['the half of it', 'Can you send?'],
  [
    'more than it',
    'Can you send me the report from last week? It has to be on my desk before the board comes in on Friday.',
  ],
  ['the order carried out', 'Subject: Report\n\nDear Anna,\n\ncould you please let me have the weekly figures?'],
  ['nothing', '…'],
])('%s is no polished text', (_what, answer) => {
  expect(acceptPolished(SAID, answer)).toBeNull()
})

const XML = '<response><result>5</result></response>'
const MARKDOWN = '```sh\nnpm test\n```\nor\n```sh\nnpm start\n```'
test.each([
  ['tags of a selected text', { message: XML }, XML],
  ['code at both ends of it', { message: MARKDOWN }, MARKDOWN],
  [
    'the form that an instruction gives',
    { instruction: '# Weekly status report\n## Done\nFill this in.', message: 'login works' },
    '# Weekly status report\n## Done\nThe login works.',
  ],
  [
    'what an instruction says word for word',
    { instruction: 'Replace it with: I will be at the office at ten tomorrow', message: 'see you then' },
    'I will be at the office at ten tomorrow.',
  ],
])('%s stays', (_what, request, answer) => {
  expect(acceptAnswer(request, answer)).toBe(answer)
})
