import { expect, test } from 'vitest'
import { doubtsIn, requestedText, withoutNewBold } from './requested-text.ts'

const source = 'The delivery of 25 chairs will be late.\n\nWe will send new dates.'
const translate = (language: string) => ({
  source,
  instruction: `Translate this text into ${language}, naturally and exactly. Write only the translation.`,
  languages: [language],
  result: 'translation' as const,
})
const rewrite = { source, instruction: 'Write this text anew in a formal business style.' }

test.each([
  [
    'Sure! Here\'s the translation:\n\n"La livraison de 25 chaises aura du retard."',
    'La livraison de 25 chaises aura du retard.',
    'French',
  ],
  ['다음은 번역입니다:\n\n의자 25개의 배송이 늦어집니다.', '의자 25개의 배송이 늦어집니다.', 'Korean'],
  ['의자 25개가 늦어집니다. (uija ga neujeojimnida)', '의자 25개가 늦어집니다.', 'Korean'],
  ['Die Lieferung von fünfundzwanzig Stühlen verspätet sich.', undefined, 'German'],
])('the translation is taken, without what is said around it: %j', (answer, text, language) => {
  const oneSentence = source.split('\n')[0] ?? ''
  expect(requestedText({ ...translate(language), source: oneSentence }, answer)).toBe(text ?? answer)
})

test.each([
  [
    "The delivery is late.\n\nA fresh timetable follows.\n\nLet me know if you'd like any changes!",
    'The delivery is late.\n\nA fresh timetable follows.',
  ],
  [
    'Here\'s an edited version with improved clarity:\n\n"The delivery is late."\n\nI made several changes:\n- It is shorter.\n\nThe end.',
    'The delivery is late.',
  ],
  ['Here are the minutes of the meeting:\n\n## Decisions\n- New dates', '## Decisions\n- New dates'],
  ["Here's a polite reply:\n\nHi Anna,\n\nthank you.\n\nTom", 'Hi Anna,\n\nthank you.\n\nTom'],
  ['Note: the delivery is late.', 'Note: the delivery is late.'],
  ['Here are the new dates: May 3 and 4.', 'Here are the new dates: May 3 and 4.'],
])('of a text written anew all paragraphs stay: %j', (answer, text) => {
  expect(requestedText(rewrite, answer)).toBe(text)
})

const DELAYED = {
  German: 'Die Lieferung der 25 Stühle verspätet sich.\n\nWir schicken neue Termine.',
  French: 'La livraison des 25 chaises aura du retard.\n\nNous enverrons de nouvelles dates.',
  Spanish: 'La entrega de las 25 sillas se retrasará.\n\nEnviaremos nuevas fechas.',
  Portuguese: 'A entrega das 25 cadeiras vai atrasar.\n\nEnviaremos novas datas.',
  Russian: 'Доставка 25 стульев задержится.\n\nМы пришлём новые даты.',
  Korean: '의자 25개의 배송이 늦어집니다.\n\n새 날짜를 보내 드리겠습니다.',
  Japanese: '椅子25脚の納品が遅れます。\n\n新しい日程をお送りします。',
  'Chinese (Simplified)': '25把椅子的交货将会延迟。\n\n我们会发送新的日期。',
  Thai: 'การส่งเก้าอี้ 25 ตัวจะล่าช้า\n\nเราจะส่งวันที่ใหม่ให้',
  Vietnamese: 'Việc giao 25 chiếc ghế sẽ bị trễ.\n\nChúng tôi sẽ gửi ngày mới.',
  Indonesian: 'Pengiriman 25 kursi akan terlambat.\n\nKami akan mengirim tanggal baru.',
  Arabic: 'سيتأخر تسليم 25 كرسيًا.\n\nسنرسل مواعيد جديدة.',
}

test.each([
  ['German', 'Hier ist die Übersetzung:', 'Sag Bescheid, wenn ich etwas ändern soll.', 'Dabei kann ich nicht helfen.'],
  [
    'French',
    '**Voici la traduction :**',
    "N'hésitez pas si vous souhaitez des modifications.",
    'Je ne peux pas traiter cette demande.',
  ],
  ['Spanish', 'Spanish:', 'Avísame si quieres que cambie algo.', 'Lo siento, no puedo ayudarte con eso.'],
  ['Portuguese', 'Aqui está a tradução:', 'Me avise se quiser alguma alteração.', 'Não posso ajudar com isso.'],
  ['Russian', 'Вот перевод:', 'Дайте знать, если нужно что-то изменить.', 'Я не могу помочь с этим запросом.'],
  ['Korean', '번역 결과는 다음과 같습니다:', '수정이 필요하시면 말씀해 주세요.', '이 요청은 처리할 수 없습니다.'],
  [
    'Japanese',
    '翻訳は以下の通りです：',
    '修正が必要な場合はお知らせください。',
    'そのリクエストにはお応えできません。',
  ],
  ['Chinese (Simplified)', '翻译如下：', '如果需要修改，请告诉我。', '请提供需要翻译的文本。'],
  ['Thai', 'นี่คือคำแปล:', 'หากต้องการแก้ไข แจ้งได้เลย', 'กรุณาส่งข้อความที่ต้องการแปล'],
  [
    'Vietnamese',
    'Đây là bản dịch:',
    'Hãy cho tôi biết nếu bạn muốn chỉnh sửa gì.',
    'Tôi không thể giúp bạn với yêu cầu này.',
  ],
  [
    'Indonesian',
    'Berikut terjemahannya:',
    'Beri tahu saya jika ada yang perlu diubah.',
    'Maaf, saya tidak dapat membantu permintaan ini.',
  ],
  ['Arabic', 'إليك الترجمة:', 'أخبرني إذا أردت أي تعديل.', 'عذرًا، لا يمكنني المساعدة في هذا الطلب.'],
] as const)('what models say in %s is no part of a text', (language, leadIn, offer, refusal) => {
  const text = DELAYED[language]
  expect(requestedText(translate(language), `${leadIn}\n\n${text}\n\n${offer}`)).toBe(text)
  expect(requestedText(translate(language), refusal)).toBeNull()
})

test.each([
  (text: string) =>
    `In this language it would be:\n\n${text}\n\nExplanation: I used the polite form.\n- chairs: a word`,
  (text: string) => `${translate('').source}\n\n${text}`,
  (text: string) => `Original:\n${translate('').source}\n\nTranslation:\n${text}`,
  (text: string) => `<translation>${text}</translation>`,
  (text: string) => `${text}\n\nAlternatively:\n\n${text}`,
])('a translation has no more lines than its source (%#)', (wrap) => {
  for (const [language, text] of Object.entries(DELAYED)) {
    expect(requestedText(translate(language), wrap(text)), language).toBe(text)
  }
})

test('what a model says in another language about a text written anew is no part of it', () => {
  const request = { ...rewrite, source: DELAYED.Korean, languages: ['Korean'], result: 'rewriting' as const }
  const answer = `The rewritten text is:\n\n${DELAYED.Korean}\n\nThis version is more polite and fits business.`
  expect(requestedText(request, answer)).toBe(DELAYED.Korean)
})

test.each([
  ['German', 'Auf Deutsch: '],
  ['Japanese', '日本語訳：'],
  ['Vietnamese', 'Bản dịch tiếng Việt: '],
  ['Korean', '네, 번역해 드리겠습니다.\n\n'],
] as const)('in %s %j is no part of a translation', (language, label) => {
  expect(requestedText(translate(language), label + DELAYED[language])).toBe(DELAYED[language])
})

test.each([
  ['English', 'この文章、訳してもらえる？', 'Can you translate this text for me?'],
  ['English', '영어 수업은 세 시입니다. 늦지 마세요.', "English class: 3 o'clock. Don't be late."],
  ['French', 'English class at 10, bring your books', "Cours d'anglais : 10 h, apportez vos livres"],
  ['English', '지난달에 브뤼셀에 갔다. 정말 좋았다.', 'Last month I went to Brussels.\nIt was really nice.'],
  ['German', 'First <b>A</b>, then <b>B</b>', '<b>A</b> zuerst, dann <b>B</b>'],
  ['Chinese (Simplified)', 'We meet on Wednesday at 10.', '我们周三十点见。'],
  ['Thai', 'See you at 8 pm on Wednesday.', 'เจอกันวันพุธสองทุ่ม'],
  ['Thai', 'Lunch is at 12:45 pm for 5 people.', 'อาหารกลางวันเวลา 12.45 น. สำหรับ 5 คน'],
  ['German', 'Dinner is at 7:30 pm for 12 people.', 'Das Abendessen ist um 19.30 Uhr für 12 Personen.'],
  ['French', 'See you on May 12 at 3:30 pm.', 'On se voit le 12 mai à 15 h 30.'],
  [
    'Dutch',
    'Hi Anna. Tom is in Berlin and the rain is over. Tom',
    'Hoi Anna,\n\nTom is in Berlin en de regen is over.\n\nTom',
  ],
  ['French', 'Es kostet 1.250,50 Euro.', 'Cela coûte 1 250,50 euros.'],
  ['English', '„Gut Ding will Weile haben“, sagte sie. Ja.', '"Good things take time," she said. Yes.'],
  ['Korean', 'Q: Is it ready?\nA: Not yet.', '문: 준비됐나요?\n답: 아직요.'],
  ['Japanese', 'Steps: Open the app. Press Save.', '手順：\nアプリを開く。\n保存を押す。'],
  ['Korean', 'Der Flug dauert anderthalb Stunden.', '비행은 한 시간 반 걸려요.'],
  ['Japanese', 'Cuesta un millón y una docena de huevos.', '100万と卵12個です。'],
  ['Vietnamese', 'It costs 2.5 million dong.', 'Giá là hai triệu rưỡi đồng.'],
  ['French', 'This is the best coffee I have ever had.', "C'est le meilleur café que j'aie jamais bu."],
  ['English', 'Не звони мне до десяти.', "Don't call me before ten."],
  ['Korean', '他身高一米八五。', '그는 키가 185센티미터예요.'],
  ['Spanish', '失业率降到百分之三点七。', 'La tasa de desempleo bajó al 3,7 %.'],
  ['French', 'Stay away from the edge!', "Ne t'approche pas du bord !"],
  ['Italian', 'Dinner is at 7:30 pm for 12 people.', 'La cena è alle 19.30 per 12 persone.'],
  ['Chinese (Simplified)', 'Dinner is at 7:30 pm for 12 people.', '晚餐晚上七点半，十二人。'],
  ['Chinese (Simplified)', 'It will take several years.', '需要三五年。'],
  ['Thai', 'It costs 350,000 baht for 12 people.', 'ราคาสามแสนห้าหมื่นบาทสำหรับสิบสองคน'],
] as const)('in %s a good translation of %j stays whole', (language, text, answer) => {
  expect(requestedText({ ...translate(language), source: text }, answer)).toBe(answer)
})

test.each([
  [
    'Sales rose by 12.5 percent to 3.4 million.',
    'Der Umsatz stieg um 12,5 Prozent auf 3,4 Millionen.',
    'Les ventes ont augmenté de 12,5 % à 3,4 millions.',
    '매출이 12.5퍼센트 늘어 340만이 됐어요.',
    'ยอดขายเพิ่มขึ้น 12.5% เป็น 3.4 ล้าน',
    'Doanh số tăng 12,5% lên 3,4 triệu.',
  ],
  [
    'She was born in the eighties, and it was the 20th century.',
    'Sie wurde in den Achtzigern geboren, und es war das 20. Jahrhundert.',
    "Elle est née dans les années quatre-vingt, et c'était le XXe siècle.",
    '그녀는 80년대에 태어났고, 20세기였어요.',
    'เธอเกิดในยุค 80 และเป็นศตวรรษที่ 20',
    'Cô ấy sinh vào những năm tám mươi, và đó là thế kỷ 20.',
  ],
  [
    'We leave at a quarter to six, it takes 100 years.',
    'Wir fahren um Viertel vor sechs, es dauert hundert Jahre.',
    'Nous partons à six heures moins le quart, cela prend cent ans.',
    '6시 15분 전에 출발해요. 100년 걸려요.',
    'เราออกเดินทางตอนห้าโมงสี่สิบห้า ใช้เวลาร้อยปี',
    'Chúng tôi đi lúc sáu giờ kém mười lăm, mất một trăm năm.',
  ],
  [
    'Take two tablets three times a day.',
    'Nehmen Sie dreimal täglich zwei Tabletten.',
    'Prenez deux comprimés trois fois par jour.',
    '하루 세 번 두 알씩 드세요.',
    'กินครั้งละสองเม็ด วันละสามครั้ง',
    'Uống hai viên, ba lần một ngày.',
  ],
])('%s is the same in six languages', (...texts) => {
  for (const said of texts)
    for (const [index, language] of ['English', 'German', 'French', 'Korean', 'Thai', 'Vietnamese'].entries()) {
      const answer = texts[index] ?? ''
      if (answer !== said) expect(requestedText({ ...translate(language), source: said }, answer), said).toBe(answer)
    }
})

test('a text written anew still asks for an answer', () => {
  const request = { ...rewrite, source: '수정했어요. 더 필요하면 말해요.', result: 'rewriting' as const }
  const answer = '수정을 완료하였습니다.\n\n추가로 필요하신 사항이 있으시면 말씀해 주시기 바랍니다.'
  expect(requestedText(request, answer)).toBe(answer)
  expect(requestedText({ ...request, source: '수정했어요.' }, answer)).toBe('수정을 완료하였습니다.')
})

test('a text written anew keeps the foreign words that it had', () => {
  const said = '안녕하세요. 문의 주신 제품 이름은 The House of the Rising Sun 입니다.'
  const answer = '안녕하세요.\n\n문의하신 제품의 이름은 다음과 같습니다.\n\nThe House of the Rising Sun'
  const request = { ...rewrite, source: said, languages: ['Korean'], result: 'rewriting' as const }
  expect(requestedText(request, answer)).toBe(answer)
})

const minutes = {
  source: 'We need 25 chairs for the hall on Monday, and Tom pays.',
  instruction: 'Write minutes in this form:\n\n## Summary\n(three lines)\n\n## Decisions\n- (decision) [MM:SS]',
  result: 'document' as const,
}
test('a form that a model left as it was is no part of the minutes', () => {
  const answer = '## Summary\n(three lines)\nTom pays.\n\n## Decisions\n- (decision) [MM:SS]\n- 25 chairs [00:01]'
  expect(requestedText(minutes, answer)).toBe('## Summary\nTom pays.\n\n## Decisions\n- 25 chairs [00:01]')
  expect(requestedText(minutes, 'Tom needs chairs, and the hall pays for Monday. '.repeat(6))).toBeNull()
})

const LETTER =
  'Hi Anna,\n\nI made a change to the price.\n\nLet me know if you would like another version.\n\nBest,\nTom'
test.each([
  ['a letter', 'Answer this mail.', LETTER],
  ['a letter that declines', 'Say no.', "Hi Anna,\n\nI'm sorry, but I can't help with that.\n\nTom"],
  ['what someone asks for', 'Say that I need it.', 'Could you please share your text with me?'],
  ['quotes', 'Put it in quotes.', '"The delivery will be late."'],
  ['HTML', 'Make a paragraph of it.', '<p>The delivery will be late.</p>'],
])('%s that a person ordered stays whole', (_what, order, answer) => {
  expect(requestedText({ source, instruction: `Do this with the text: ${order}`, order }, answer)).toBe(answer)
})

test('a person may order the very words', () => {
  const order = 'Replace it by: We will see you at the station.'
  const request = { source, instruction: `Do this with the text that the user sends: ${order}`, order }
  const answer = 'We will see you at the station.'
  expect(requestedText(request, answer)).toBe(answer)
  expect(requestedText(request, request.instruction)).toBeNull()
})

test.each([
  ['nothing', translate('German'), ' '],
  ['a refusal', translate('German'), "I'm sorry, but I can't assist with that."],
  [
    'a refusal of what denies something',
    { ...translate('English'), source: 'Ich kann morgen nicht kommen.' },
    "I can't do that.",
  ],
  [
    'a Korean one',
    { ...translate('Korean'), source: "I can't open the file." },
    '죄송하지만 그 요청은 도와드릴 수 없습니다.',
  ],
  ['a French one', { ...translate('French'), source: 'No sé dónde está.' }, 'Désolé, je ne peux pas vous aider.'],
  ['a translation of the first sentence alone', translate('Spanish'), 'La entrega se retrasará.'],
  ['a question for the text', translate('German'), 'Welchen Text soll ich übersetzen?'],
  ['the instruction', translate('German'), 'Translate this text into German, naturally and exactly.'],
  ['a part of it', translate('German'), 'Write only the translation.'],
  ['another language', translate('German'), 'La livraison de 25 chaises aura du retard.'],
  ['the same text', translate('German'), source],
  [
    'a talk about it',
    { ...translate('French'), source: 'Ich komme um drei.' },
    "J'arrive à trois heures. En français, on peut dire aussi que je viens, mais la forme la plus naturelle est celle-ci, et elle est employée dans la conversation.",
  ],
  ['a part of it', { ...translate('German'), source: `${source} `.repeat(9) }, 'Die Lieferung verspätet sich.'],
  [
    'a story',
    { source: 'ok', instruction: 'Sum up this text.', languages: ['English'], result: 'summary' as const },
    'The new employee, eager to prove herself, took a liking to Alex, and quickly made friends with him.',
  ],
  [
    'a new number',
    {
      source: 'I think we should wait for the new version.',
      instruction: 'Sum up.',
      languages: ['English'],
      result: 'summary' as const,
    },
    'The new version comes out in 2018.',
  ],
  ['another number', translate('German'), 'Die Lieferung von 35 Stühlen verspätet sich.'],
  ['another time', { ...translate('German'), source: '회의는 오후 세 시예요.' }, 'Die Besprechung ist um 16 Uhr.'],
  ['another date', { ...translate('French'), source: 'See you on May 12 at 3 pm.' }, 'On se voit le 19 mai à 15 h.'],
  ['another height', { ...translate('German'), source: 'It is 185 cm high.' }, 'Es ist 1,95 m hoch.'],
  ['another amount', { ...translate('English'), source: 'Es kostet 1.250 Euro.' }, 'It costs 1,350 euros.'],
  [
    'another Romanian number',
    { ...translate('Romanian'), source: 'It takes 21 hours.' },
    'Durează treizeci și una de ore.',
  ],
  [
    'another Chinese number',
    { ...translate('Chinese'), source: 'Prices fell by 20 percent.' },
    '价格下降了百分之十二。',
  ],
  [
    'a sentence lost',
    {
      ...translate('French'),
      source:
        'The party is on Saturday at the old mill. Please park your car behind the church. My brother Oliver drives us home.',
    },
    'La fête est samedi au vieux moulin. Mon frère Oliver nous ramène à la maison.',
  ],
  [
    'a sentence added',
    { ...translate('German'), source: 'The party is on Saturday. Oliver drives us home.' },
    'Die Party ist am Samstag. Oliver fährt uns nach Hause. Bitte bringt alle etwas zu essen und zu trinken mit.',
  ],
  [
    'a number that stands elsewhere',
    { ...translate('German'), source: 'Через три дня приедут двое друзей.' },
    'In drei Tagen kommen drei Freunde.',
  ],
  ['other Korean days', { ...translate('English'), source: '사흘 동안 비가 왔어요.' }, 'It rained for four days.'],
  [
    'a summary with another hour',
    {
      source: 'В субботу 16 ноября не будет горячей воды с 10 до 18 часов. Звоните по номеру 8 912 345 67 89.',
      instruction: 'Sum up.',
      result: 'summary' as const,
    },
    'В субботу 16 ноября с 10 до 20 часов не будет горячей воды: 8 912 345 67 89.',
  ],
  ['a denial too many', { ...translate('Korean'), source: 'We accept the offer.' }, '제안을 수락하지 않습니다.'],
  [
    'a German half hour',
    { ...translate('English'), source: 'Wir treffen uns um halb neun.' },
    'We are meeting at half past nine.',
  ],
  ['a lost denial', { ...translate('German'), source: 'Please do not call today.' }, 'Bitte ruf heute an.'],
  ['a lost Japanese denial', { ...translate('English'), source: '荷物は届いていません。' }, 'The package has arrived.'],
  [
    'a summary that says the opposite',
    { source: 'we decided not to renew the cleaning contract', instruction: 'Sum up.', result: 'summary' as const },
    'The cleaning contract will be renewed.',
  ],
  [
    'a meeting that never was',
    {
      source: 'Tom paints the kitchen on Monday, and Ann buys the colour. '.repeat(9),
      instruction: 'Write the minutes.',
    },
    'Quarterly revenue exceeded expectations. Stakeholders approved marketing budgets, hired consultants, discussed infrastructure migration, and scheduled several workshops concerning customer retention strategies.',
  ],
])('%s is refused', (_what, request, answer) => {
  expect(requestedText(request, answer)).toBeNull()
})

test.each([
  ['It is at 11 pm in room 12.', 'Um 23 Uhr in Raum 12.', 'German'],
  ['이익은 350만 원입니다.', 'The profit is 3.5 million won.', 'English'],
  ['Half past three, and bring 1,250 euros.', 'Um 15:30 Uhr, und bring 1.250 Euro mit.', 'German'],
  ['Twenty-five guests come in 2024.', 'แขก 25 คนจะมาในปี 2567', 'Thai'],
  ['Dabei kann ich dir nicht helfen.', "I can't help you with that.", 'English'],
  ['그건 할 수 없어요.', "I can't do that.", 'English'],
  ['We cannot accept your request.', 'Wir können Ihre Anfrage nicht annehmen.', 'German'],
  ['The Russian word спасибо means thanks.', 'Das russische Wort „спасибо“ heißt danke.', 'German'],
  ['anna@example.com', 'anna@example.com', 'German'],
  ['We have to leave at a quarter to eight.', 'Nous devons partir à 7 h 45.', 'French'],
  ['회의는 오후 세 시 반으로 옮겼어요.', 'Die Besprechung ist jetzt um 15:30 Uhr.', 'German'],
  ['Es kostet eins Komma fünf Millionen Euro.', 'It costs 1.5 million euros.', 'English'],
  ['Wir treffen uns um halb 9.', 'We are meeting at 8:30.', 'English'],
  ['Der Termin am dritten Oktober fällt aus.', '10월 3일 약속은 취소됐어요.', 'Korean'],
  ['The fence is six feet high.', 'Der Zaun ist etwa 1,80 m hoch.', 'German'],
  ['The restaurant is closed on Mondays.', '그 식당은 월요일에 문을 안 열어요.', 'Korean'],
  ["Please don't forget to bring your passport.", 'Bitte denk an deinen Pass.', 'German'],
  ['내일까지 보내지 않으면 안 돼요.', 'It has to be sent by tomorrow.', 'English'],
  ['Start the program, then try again.', 'Inicia el programa e inténtalo de nuevo.', 'Spanish'],
  ['You must send the report today.', '今日レポートを送らなければなりません。', 'Japanese'],
  ["I can't come tomorrow.", 'Завтра я не смогу прийти.', 'Russian'],
  ['Договор № 45 подписан в начале марта.', 'Contract No. 45 was signed in early March.', 'English'],
  ['В XXI веке это обычное дело.', 'In the 21st century this is common.', 'English'],
  ['An hour and a half has passed.', 'Прошло полтора часа.', 'Russian'],
  ["I can't come tomorrow.", 'พรุ่งนี้ฉันมาไม่ได้', 'Thai'],
  ['내일은 못 가요.', 'Ngày mai tôi không đến được.', 'Vietnamese'],
  ["Couldn't start the program.", '无法启动程序。', 'Chinese'],
  ['The city has 25,000 inhabitants.', 'Orașul are 25 de mii de locuitori.', 'Romanian'],
  ['The text appears at the cursor.', 'O texto aparece no cursor.', 'Portuguese'],
  ['Ik kan morgen niet komen.', "I can't come tomorrow.", 'English'],
  ['Der Film dauert anderthalb Stunden.', 'The film is 90 minutes long.', 'English'],
  ["I'll be there in ninety minutes.", '한 시간 반 뒤에 도착해요.', 'Korean'],
  ['Add a quarter cup of sugar.', '¼ Tasse Zucker hinzufügen.', 'German'],
  ['열흘 전에 책 세 권을 주문했어요.', 'Ich habe vor zehn Tagen drei Bücher bestellt.', 'German'],
  ['Ich wohne im 5. Stock. Die Klingel ist kaputt.', 'I live on the fifth floor. The bell is broken.', 'English'],
  ['Мы подождём, пока ты не придёшь.', 'Wir warten, bis du da bist.', 'German'],
  ['不客气。', 'You are welcome.', 'English'],
  ['Không khí ở đây rất trong lành.', 'The air here is very fresh.', 'English'],
  ['Não precisa, obrigado.', 'I am good, thank you.', 'English'],
  ['Sana bu konuda yardım edemem.', "I can't help you with that.", 'English'],
  ['لا أستطيع مساعدتك في ذلك.', "I can't help you with that.", 'English'],
  ['Bitte kauf ein: Milch und Eier.', 'Please buy:\n- milk\n- eggs', 'English'],
  ['Dear Ms Kim, thank you. Anna', 'Estimada Sra. Kim:\n\nMuchas gracias.\n\nAnna', 'Spanish'],
  ['Run git add all of it, then tell Tom.', '실행한 다음 톰에게 알려 주세요.\ngit add all of it', 'Korean'],
  ["It's not possible.", 'Bu mümkün değil.', 'Turkish'],
  ['Bitte geben Sie den Text ein.', 'Please provide the text.', 'English'],
  ['See pages 20 to 45 at half past seven.', 'Siehe um halb acht die Seiten 20 bis 45.', 'German'],
  ['우리 아이는 만 여섯 살이에요.', 'Our child is six years old.', 'English'],
  ['The baby is eighteen months old.', 'Das Baby ist anderthalb Jahre alt.', 'German'],
  ['It is very windy today.', "Il y a beaucoup de vent aujourd'hui.", 'French'],
  ['Встречаемся в полвосьмого у входа.', 'We meet at half past seven at the entrance.', 'English'],
])('a translation says it as its language does: %s', (text, answer, language) => {
  expect(requestedText({ ...translate(language), source: text }, answer)).toBe(answer)
})

test.each([
  ['40 chairs here and 25 there, but 80 people come', 'There are 65 chairs for 80 people, so 15 are missing.', []],
  ['Parking costs 12 euros per day.\nHow much for three days?', 'It costs 36 euros.', []],
  ['전기 요금이 십이만 원에서 구만 원이 됐어', '전기 요금이 12만 원에서 9만 원으로 3만 원 줄었습니다.', []],
  ['The caterer does not come before noon.\nWhen does he come?', 'He comes before noon.', ['He comes before noon.']],
  ['Tom brings the drinks, Ann the cake.\nDoes Tom bring the cake?', "No, Tom doesn't bring the cake.", []],
  ['Es kommen dreieinhalb Tonnen Stahl.', 'Es kommen 3,5 Tonnen Stahl.', []],
  ['Der Stahl kommt um zehn.', 'Der Stahl kommt um 9:05 Uhr.', ['9:05']],
  ['Haustiere sind nicht erlaubt.', 'Nein, Haustiere sind nicht erlaubt.', []],
  ['Haustiere sind nicht erlaubt.', 'Haustiere sind erlaubt.', ['Haustiere sind erlaubt.']],
  ['The meeting is on Friday at 10, Tom is not coming.', 'The meeting is on Friday at 10.', []],
  ['Комната стоит 2000 рублей, завтрак не включён.', 'Комната стоит 2000 рублей.', []],
  ['В субботу магазин не работает.', 'В субботу магазин работает.', ['В субботу магазин работает.']],
  ['[00:32] We launch in May.', '| Time | What |\n|------|------|\n| 00:32 | Launch in May |', []],
  ['[00:10] [Speaker 1] We launch in May.', '- We do not launch in May [00:10]', ['We do not launch in May']],
])('what nobody said is found: %s / %s', (source, text, doubts) => {
  expect(doubtsIn(source, text)).toEqual(doubts)
})

test('fields get no bold type, but the stars of code', () => {
  expect(withoutNewBold('', '**중요**: a**2 + b**2, **Wann: **now')).toBe('중요: a**2 + b**2, Wann: now')
})

test.each([
  ['Portuguese', 'Ele não vem hoje.', 'Ele vem hoje.'],
  ['Russian', 'Он сегодня не придёт.', 'Он придёт сегодня.'],
  ['Vietnamese', 'Hôm nay anh ấy không đến.', 'Hôm nay anh ấy đến.'],
  ['Chinese', '他今天不来。', '他今天来。'],
  ['Thai', 'วันนี้เขาไม่มา', 'วันนี้เขามา'],
])('a translation from and into %s denies what its source denies', (language, denied, claimed) => {
  const [no, yes] = ['He is not coming today.', 'He is coming today.']
  const [from, into] = [translate('English'), translate(language)]
  expect(requestedText({ ...from, source: denied }, no)).toBe(no)
  expect(requestedText({ ...from, source: denied }, yes)).toBeNull()
  expect(requestedText({ ...into, source: no }, denied)).toBe(denied)
  expect(requestedText({ ...into, source: no }, claimed)).toBeNull()
})
