import { expect, test } from 'vitest'
import { acceptPolished } from './polished-text.ts'

test.each([
  ['so the the server went down at 4 15 and came back at 5', 'The server went down at 4:15 and came back at 5:00.'],
  ['we meet on tuesday no sorry wednesday at ten', 'We meet on Wednesday at 10.'],
  ['call five five five oh one two three um after lunch', 'Call 555-0123 after lunch.'],
  [
    "I don't think, I don't think he has the, um, what's it called, the budget of one point two million dollars.",
    "I don't think he has the budget of $1.2 million.",
  ],
  ['Set the timeout to 30 seconds, no, 60 seconds, and retry.', 'Set the timeout to 60 seconds and retry.'],
  [
    '어, 혈압이 백사십에 구십이고 체온은 삼십칠 점 오 도입니다. 혹시 오르면 말씀해 주세요.',
    '혈압이 140에 90이고 체온은 37.5도입니다. 혹시 오르면 말씀해 주세요.',
  ],
  ['이번에 팔십오 점을 받았는데 음 평균이 칠십 점이래', '이번에 85점을 받았는데 평균이 70점이래.'],
  ['구매한 지 삼십 일이 넘어서 음 안 된다고 했습니다', '구매한 지 30일이 넘어서 안 된다고 했습니다.'],
  [
    'le ministre a déclaré ouvrez les guillemets nous ne céderons pas fermez les guillemets',
    'Le ministre a déclaré : « Nous ne céderons pas. »',
  ],
  ["he don't know nothing about it", "He doesn't know anything about it."],
  ['the budget is two hundred and fifty thousand dollars', 'The budget is $250,000.'],
  ['the patient was born on the third of april nineteen eighty four', 'The patient was born on April 3, 1984.'],
  ['her number is five five five oh one two three', 'Her number is 555-0123.'],
  ['우리 아이는 땅콩을 못 먹어요', '우리 아이는 땅콩을 먹지 못해요.'],
  ['어 예산이 이백오십만 원이라는 거예요', '예산이 250만 원이라는 거예요.'],
  ['회의는 수요일 아니 목요일 두 시에 해요', '회의는 목요일 2시에 해요.'],
  ['음 마감은 금요일 다섯 시까지입니다', '마감은 금요일 5시까지입니다.'],
  ['참석자는 모두 열두 명이고 안건은 두 건입니다', '참석자는 모두 12명이고 안건은 2건입니다.'],
  ['음 세 시에 만나요', '3시에 만나요.'],
  ['네 개발은 어 끝났고요 내일 테스트합니다', '네, 개발은 끝났고요. 내일 테스트합니다.'],
  ['ähm also wir treffen uns um drei vor dem bahnhof', 'Wir treffen uns um 3 Uhr vor dem Bahnhof.'],
  ['えっと明日の会議は三時からに変更になりました', '明日の会議は3時からに変更になりました。'],
  ['allora non posso venire oggi', 'Non posso venire oggi.'],
  ['en 2024 vendimos 15 000 bicicletas', 'En 2024 vendimos 15.000 bicicletas.'],
  ['我们礼拜五开会吧', '我们星期五开会。'],
  ['我觉得俩人去比较好', '我觉得两个人去比较好。'],
  ['那我们周五五点半下班', '那我们周五5点半下班。'],
  ['เจอกันสองทุ่มครึ่งนะครับ', 'เจอกัน 2 ทุ่มครึ่งนะครับ'],
  ['вот встреча переносится на четверг', 'Встреча переносится на четверг.'],
  ['the train leaves at quarter to eight from platform nine', 'The train leaves at 7:45 from platform 9.'],
  [
    'revenue went up by twelve point five percent in the third quarter',
    'Revenue went up by 12.5% in the third quarter.',
  ],
  [
    'the plumber comes between eight and twelve so wait for him',
    'The plumber comes between 8 and 12, so wait for him.',
  ],
  ['i have went there by sky train three times already', 'I have gone there by SkyTrain three times already.'],
  ['삼월 십오일 오후 두 시 반에 뵙겠습니다', '3월 15일 오후 2시 30분에 뵙겠습니다.'],
  ['il y a quatre-vingt-dix-sept personnes', 'Il y a 97 personnes.'],
  ['cuesta mil doscientos euros', 'Cuesta 1200 euros.'],
  ['der termin ist am dienstag nein am mittwoch um halb vier', 'Der Termin ist am Mittwoch um 15:30 Uhr.'],
  ['morgen ginge es um halb 9', 'Morgen ginge es um 8:30 Uhr.'],
  ['liebe frau weiß neuer absatz danke für den plan', 'Liebe Frau Weiß,\n\ndanke für den Plan.'],
  [
    'Shopping list, colon, new line, milk, comma, eggs, comma, butter, full stop.',
    'Shopping list:\nmilk, eggs, butter.',
  ],
  ['Number one, call the bank. Number two, pay the rent.', '1. Call the bank.\n2. Pay the rent.'],
  ['We need ten chairs, correction, twelve chairs.', 'We need twelve chairs.'],
  ['Liste de courses deux points à la ligne du lait virgule du pain point', 'Liste de courses :\ndu lait, du pain.'],
  ["l'équipe a marqué deux points hier soir", "L'équipe a marqué 2 points hier soir."],
  ['La réunion est mardi, non, mercredi à quinze heures.', 'La réunion est mercredi à 15 heures.'],
  ['The meeting is on the 12th, oops, the 13th of March at 10.', 'The meeting is on March 13 at 10.'],
  ["Tell her I can't come on Monday, oh no, Tuesday.", "Tell her I can't come on Tuesday."],
  ['Dis-lui que je viens avec Marie, enfin non, avec Sophie.', 'Dis-lui que je viens avec Sophie.'],
  ['안녕하세요 쉼표 줄 바꿈 사진 고마워요 마침표', '안녕하세요,\n사진 고마워요.'],
  ['er beträgt zwölftausendsechsundneunzig euro', 'Er beträgt 12.096 Euro.'],
  ['ну встреча в половине шестого в кабинете сорок два', 'Встреча в половине шестого в кабинете 42.'],
  ['มีคนมาทั้งหมดยี่สิบเอ็ดคน', 'มีคนมาทั้งหมด 21 คน'],
  ['nos vemos a las siete y media', 'Nos vemos a las 7:30.'],
  ['am vierzehnten februar ist konferenz', 'Am 14. Februar ist Konferenz.'],
  ['lukas hat eine drei minus und emma eine zwei', 'Lukas hat eine 3− und Emma eine 2.'],
  ['je viens pas demain parce que je suis malade', 'Je ne viens pas demain parce que je suis malade.'],
  [
    'allora ci vediamo domani alle otto davanti alla stazione',
    'Allora ci vediamo domani alle 8 davanti alla stazione.',
  ],
])('a text that is only written better stays: %s', (said, polished) => {
  expect(acceptPolished(said, polished)).toBe(polished)
})

const report = 'can you send me the the report from last week'
const polishedReport = 'Can you send me the report from last week?'
test.each([
  `Here is the corrected text:\n\n"${polishedReport}"`,
  `**${polishedReport}**\n\n(I removed a repeated word.)`,
  `Sure! Here's the polished version: ${polishedReport}`,
  `- ${polishedReport}`,
  `<text>${polishedReport}</text>`,
  `> ${polishedReport}\n\n---`,
])('what a model puts around it is taken off: %j', (answer) => {
  expect(acceptPolished(report, answer)).toBe(polishedReport)
})

test.each([
  ['an answer', 'what time does the pharmacy close on sundays', 'The pharmacy closes at 5 pm on Sundays.'],
  ['an answer in the same words', 'is the meeting on friday at noon', 'The meeting is on Friday at noon.'],
  ['a promise', report, 'I can send you the report from last week.'],
  ['the order carried out', 'write a note to the neighbours', 'Dear neighbours,\n\nThank you for the soup!'],
  ['a report on it', 'send the contract to 14 clients', 'The contract will be sent to 14 clients.'],
  ['another number', 'the flight is delayed by two hours', 'The flight is delayed by three hours.'],
  ['a lost entry', 'Number one, call the bank. Number two, pay the rent.', '1. Call the bank.'],
  ['what was taken back', 'Il faut dix chaises, non plutôt douze chaises.', 'Il faut dix chaises.'],
  ['a lost digit', 'the invoice number is four four seven one', 'The invoice number is four, seven, one.'],
  ['a lost comma', 'Der Satz beträgt 5,5 Prozent.', 'Der Satz beträgt 55 Prozent.'],
  ['a lost comma in a price', 'Ça coûte 12,50 €.', 'Ça coûte 1 250 €.'],
  ['thousands as decimals', 'Der Gewinn beträgt 12.450 Euro.', 'Der Gewinn beträgt 12,450 Euro.'],
  ['another sum', 'er beträgt zwölftausendvierhundertfünfzig euro', 'Er beträgt 12.540 Euro.'],
  ['another French number', 'le billet coûte soixante-dix euros', 'Le billet coûte 60 euros.'],
  ['another paragraph', 'nach paragraf fünfzehn absatz zwei gilt das', 'Nach § 15 Absatz 3 gilt das.'],
  ['another month', 'Die Steuer ist am 10. März fällig.', 'Die Steuer ist am 10. Mai fällig.'],
  ['another decimal', 'um the fever was thirty seven point five', 'The fever was 37.9.'],
  [
    'numbers that changed places',
    'call tom at six and then book for eight people',
    'Call Tom at 8 and then book for 6 people.',
  ],
  ['another person', 'my son is allergic to peanuts', 'Your son is allergic to peanuts.'],
  ['the opposite', 'he must not eat any nuts', 'He must eat nuts.'],
  ['something more', report, `${polishedReport} I need it for the meeting tomorrow with the whole team.`],
  [
    'something less',
    'We met on Monday. He wants to start in June. The kitchen will cost a lot of money. Please call him.',
    'We met on Monday. He wants to start in June. Please call him.',
  ],
  ['a lost end', 'we need the chairs by friday and tom pays', 'We need the chairs by Friday.'],
  ['a translation', '오늘 점심 뭐 먹을까', 'What should we eat for lunch today?'],
  ['a Korean answer', '여기 주차해도 되나요', '여기 주차해도 됩니다.'],
  ['babble in other languages', 'die rechnung beträgt 250 euro', 'Die Rechtschreibung betrugen auf 250 Euro.'],
  ['a Korean sentence that breaks off', '그 사람들이 전화를 안 받았대요', '그 사람들이 전화를 안 받았!'],
  ['a title', 'please open the door for the guests', 'Please Open the Door for the Guests'],
  ['another tone', '나 오늘 늦어 먼저 먹고 있어', '저 오늘 늦어요. 먼저 먹고 있어요.'],
  ['the Korean opposite', '우리 아이는 땅콩을 못 먹어요', '우리 아이는 땅콩을 먹어요.'],
  ['another Korean number', '엄마 나 지금 지하철이야 이십 분쯤 걸려', '엄마, 나 지금 지하철이야. 10분쯤 걸려.'],
  ['another Korean hour', '회의는 다섯 시까지예요', '회의는 6시까지예요.'],
  ['a lost Korean amount', '월세는 육십오만 원이고 관리비는 칠만 원 별도예요', '월세는 65만 원이고 관리비는 별도예요.'],
  ['another Korean person', '너 밥 먹었어', '나 밥 먹었어.'],
  ['a promise in Korean', '보고서 내일까지 보내', '보고서 내일까지 보낼게.'],
  ['a Korean promise as kept', '그 돈은 제가 갚을게요', '그 돈은 제가 갚았어요.'],
  ['a German half hour', 'wir treffen uns um halb neun', 'Wir treffen uns um 9:30 Uhr.'],
  ['a German number', 'wir brauchen fünfundzwanzig stühle', 'Wir brauchen 35 Stühle.'],
  ['another German date', 'die konferenz ist am dritten februar im saal', 'Die Konferenz ist am 8. Februar im Saal.'],
  ['a Russian number', 'встреча в три часа', 'Встреча в четыре часа.'],
  ['the French opposite', 'je ne viens pas demain', 'Je viens demain.'],
  ['the Italian opposite', 'non ho ancora ricevuto il pacco', 'Ho ricevuto il pacco.'],
  ['the Dutch opposite', 'we hebben geen tijd om dat te doen', 'We hebben tijd om dat te doen.'],
  ['the Indonesian opposite', 'saya tidak bisa datang hari senin', 'Saya bisa datang hari Senin.'],
  ['the Arabic opposite', 'لا أستطيع الحضور يوم الاثنين', 'أستطيع الحضور يوم الاثنين.'],
  ['another Chinese day', '我们周五开会', '我们周四开会。'],
  ['another Chinese hour', '會議是明天下午三點', '會議是明天下午四點。'],
  ['another Thai hour', 'ประชุมพรุ่งนี้บ่ายสาม', 'ประชุมพรุ่งนี้บ่ายสี่'],
  ['another Vietnamese hour', 'cuộc họp ngày mai lúc ba giờ', 'Cuộc họp ngày mai lúc bốn giờ.'],
  ['another currency', "that's a hundred and twenty euros in total", "That's $120 in total."],
  ['how often', 'the dose is five milligrams twice a day with food', 'The dose is five milligrams a day with food.'],
  [
    'all that came before a "wait"',
    'we sold the house in june and then we moved to spain wait for the letter',
    'Wait for the letter.',
  ],
])('%s is refused', (_what, said, answer) => {
  expect(acceptPolished(said, answer)).toBeNull()
})

test('a long text is judged at once', () => {
  const sentence = 'we went to the station number 12 and nobody was there so we did not wait for the train. '
  const before = process.threadCpuUsage()
  expect(acceptPolished(`so ${sentence.repeat(500)}`, sentence.repeat(500))).not.toBeNull()
  // In microseconds, whatever else the machine does.
  expect(process.threadCpuUsage(before).user).toBeLessThan(1_000_000)
})
