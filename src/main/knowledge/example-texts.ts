/** A question and the passage that answers it. */
export interface Example {
  question: string
  passage: string
}

/**
 * What every model is tried with. No two have to do with each other, and they are of all the kinds that people keep, so
 * that they stand for whatever a question is not about.
 */
export const ENGLISH_EXAMPLES: readonly Example[] = [
  {
    question: 'Which tyres do I need on the mountain pass in winter?',
    passage:
      'From November to April the road over the pass may only be used with winter tyres. Snow chains must be carried in the boot and put on as soon as the blue sign with the wheel says so. The police check at the toll booth.',
  },
  {
    question: 'Who scored the goal in the last minute?',
    passage:
      'The home side had the better chances before the break, but it was a header by the young substitute in the 89th minute that decided the match. The goalkeeper, who had saved a penalty, was carried off by the fans.',
  },
  {
    question: 'What does the function return when the list is empty?',
    passage:
      'The function takes an array of numbers and a callback. It returns undefined for an empty array and throws a TypeError when the callback is missing. Since version 2 the original array is no longer changed.',
  },
  {
    question: 'How much tax is due on an inheritance from an aunt?',
    passage:
      'Heirs of the second class, such as nephews and nieces, pay 15 per cent on what exceeds the allowance of 20,000. The return must reach the tax office within three months after the will has been opened.',
  },
  {
    question: 'At which temperature is wool washed?',
    passage:
      "Turn the pullover inside out and wash it by hand or in the wool programme at 30 degrees at most. Don't wring it; roll it in a towel and dry it lying flat. Moths are kept away by cedar wood.",
  },
  {
    question: 'Which screws hold the shelf on the wall?',
    passage:
      'Mark the holes with the paper template. In concrete use the grey plugs and the 6 x 60 screws, in plasterboard the folding ones. Hang the board on the rails and tighten the two small bolts from below.',
  },
  {
    question: 'When does the last tram go to the harbour?',
    passage:
      'Line 4 runs every ten minutes between the main station and the harbour, after nine in the evening every half hour. The last tram leaves at 0:40. Tickets from the machine are valid for ninety minutes.',
  },
  {
    question: 'Why does the moon change its shape?',
    passage:
      'The moon takes 29.5 days from one new moon to the next. We see only the half that the sun shines on, and from the earth its angle changes from night to night. An eclipse happens when all three stand in a line.',
  },
  {
    question: 'What did the company earn last year?',
    passage:
      "The group's turnover rose by 7 per cent to 412 million, mainly thanks to exports to Asia. Net profit fell to 18 million because of higher energy prices. The board proposes a dividend of 60 cents per share.",
  },
  {
    question: 'What is the dress code for the wedding?',
    passage:
      "We're getting married on 21 June and would love to have you with us! The ceremony begins at two in the orchard, so wear something light and shoes for grass. Instead of presents we wish for a song from each of you.",
  },
  {
    question: 'How do I connect the headphones?',
    passage:
      'Hold the power button for five seconds until the lamp blinks blue, then choose the headphones in the list of your phone. Two devices can be paired at the same time. A full battery lasts for thirty hours of music.',
  },
  {
    question: 'What must the pupils bring for the excursion?',
    passage:
      "Dear parents, on Tuesday class 3b goes to the museum of technology. Please give your child a packed lunch, a raincoat and 4.50 for the entrance. We'll be back at the school gate at half past three.",
  },
]

/** The same in the same order. */
export const KOREAN_EXAMPLES: readonly Example[] = [
  {
    question: '겨울에 산길을 가려면 어떤 타이어가 필요한가요?',
    passage:
      '11월부터 4월까지 고갯길은 겨울용 타이어를 단 차만 다닐 수 있습니다. 체인은 트렁크에 싣고 다니다가 파란 표지판이 나오면 바로 감아야 합니다. 요금소에서 경찰이 확인합니다.',
  },
  {
    question: '마지막 순간에 골을 넣은 선수가 누구야?',
    passage:
      '전반에는 홈 팀이 더 좋은 기회를 잡았지만 승부는 후반 44분 교체로 들어온 신인의 머리에서 갈렸다. 승부차기를 막아 낸 골키퍼는 관중의 어깨에 올라 경기장을 떠났다.',
  },
  {
    question: '목록이 비어 있으면 함수는 무엇을 돌려주나요?',
    passage:
      '이 함수는 숫자 배열과 콜백을 받습니다. 배열이 비어 있으면 undefined를 돌려주고 콜백이 없으면 TypeError를 던집니다. 2판부터는 원래 배열을 바꾸지 않습니다.',
  },
  {
    question: '이모에게 물려받은 재산에는 세금이 얼마나 붙나요?',
    passage:
      '조카처럼 2순위인 상속인은 공제액 2천만 원을 넘는 부분에 15퍼센트를 냅니다. 신고서는 유언장이 열린 날부터 석 달 안에 세무서에 도착해야 합니다.',
  },
  {
    question: '양모는 몇 도에서 세탁해요?',
    passage:
      '스웨터는 뒤집어서 손으로 빨거나 30도 이하의 울 코스로 세탁하세요. 비틀어 짜지 말고 수건에 말아 물기를 뺀 뒤 평평하게 눕혀 말립니다. 삼나무 조각을 넣어 두면 좀이 슬지 않습니다.',
  },
  {
    question: '선반은 어떤 나사로 벽에 고정하나요?',
    passage:
      '종이 본을 대고 구멍 자리를 표시하세요. 콘크리트에는 회색 칼블록과 6×60 나사를, 석고보드에는 날개가 펴지는 것을 씁니다. 판을 레일에 걸고 아래에서 작은 볼트 두 개를 조입니다.',
  },
  {
    question: '항구로 가는 마지막 전차는 몇 시에 있어?',
    passage:
      '4호선은 중앙역과 항구 사이를 십 분마다, 밤 아홉 시부터는 삼십 분마다 다닙니다. 막차는 0시 40분에 떠납니다. 자동 발매기에서 산 표는 구십 분 동안 쓸 수 있습니다.',
  },
  {
    question: '달은 왜 모양이 바뀌나요?',
    passage:
      '달은 한 번 사라졌다가 다시 사라지기까지 29.5일이 걸린다. 우리는 햇빛을 받는 쪽만 보는데, 지구에서 보는 각도가 밤마다 달라진다. 셋이 한 줄로 서면 월식이 일어난다.',
  },
  {
    question: '회사는 작년에 얼마를 벌었나요?',
    passage:
      '그룹 매출은 아시아 수출 덕분에 7퍼센트 늘어 4,120억 원이 되었다. 순이익은 에너지 값이 올라 180억 원으로 줄었다. 이사회는 한 주에 600원을 배당하자고 제안했다.',
  },
  {
    question: '결혼식에는 어떤 옷을 입고 가야 해?',
    passage:
      '6월 21일에 저희 결혼합니다! 두 시에 과수원에서 식을 올리니 가벼운 옷차림에 잔디를 밟아도 되는 신발로 와 주세요. 선물 대신 노래 한 곡씩 불러 주시면 좋겠습니다.',
  },
  {
    question: '헤드폰은 어떻게 연결해?',
    passage:
      '전원 단추를 오 초 동안 눌러 등이 파랗게 깜빡이면 휴대전화 목록에서 헤드폰을 고르세요. 기기 두 대를 함께 연결할 수 있습니다. 가득 충전하면 음악을 서른 시간 들을 수 있습니다.',
  },
  {
    question: '소풍 갈 때 학생들은 무엇을 가져와야 하나요?',
    passage:
      '학부모님께. 화요일에 3학년 2반이 과학 기술 박물관에 갑니다. 도시락과 비옷, 입장료 4,500원을 챙겨 보내 주세요. 세 시 반에 교문으로 돌아옵니다.',
  },
]

/** Two of each language, for the models that put all texts of one close together. */
export const OTHER_EXAMPLES: readonly Example[] = [
  {
    question: 'Welche Reifen brauche ich im Winter auf der Passstraße?',
    passage:
      'Von November bis April darf die Passstraße nur mit Winterreifen befahren werden. Schneeketten gehören in den Kofferraum und sind aufzuziehen, sobald das blaue Schild mit dem Rad es verlangt.',
  },
  {
    question: 'Wie oft muss die Geige in die Werkstatt?',
    passage:
      'Nach dem Spielen den Bogen entspannen und das Kolophonium mit einem weichen Tuch von den Saiten wischen. Einmal im Jahr sollte ein Geigenbauer nach Steg, Wirbeln und Leim sehen.',
  },
  {
    question: 'Que renvoie la fonction quand la liste est vide ?',
    passage:
      'La fonction prend un tableau de nombres et une fonction de rappel. Elle renvoie undefined pour un tableau vide et lève une TypeError si la fonction de rappel manque.',
  },
  {
    question: 'Quel saint voit-on sur le vitrail de la chapelle nord ?',
    passage:
      'La cathédrale fut commencée en 1248 et brûla deux fois. Le vitrail de la chapelle nord montre sainte Barbe avec sa tour. La crypte se visite en semaine.',
  },
  {
    question: '¿A qué temperatura se lava la lana?',
    passage:
      'Dé la vuelta al jersey y lávelo a mano o con el programa de lana a 30 grados como máximo. No lo retuerza: enróllelo en una toalla y séquelo en plano.',
  },
  {
    question: '¿Qué le dijo el capitán al viejo marinero?',
    passage:
      'El capitán miraba el agua negra desde la borda. «Has navegado treinta años conmigo», le dijo al viejo, «y nunca has preguntado adónde íbamos». El marinero se rió y encendió la pipa.',
  },
  {
    question: 'A que horas sai o último elétrico para o porto?',
    passage:
      'A linha 4 liga a estação central ao porto de dez em dez minutos e, depois das nove da noite, de meia em meia hora. O último elétrico sai às 0h40.',
  },
  {
    question: 'Como se contam os votos na assembleia geral?',
    passage:
      'Cada sócio tem um voto, que pode ceder por escrito. Para mudar os estatutos são precisos dois terços dos presentes. A direção é eleita por três anos em voto secreto.',
  },
  {
    question: 'Сколько компания заработала в прошлом году?',
    passage:
      'Оборот группы вырос на 7 процентов, до 412 миллионов, главным образом за счёт экспорта в Азию. Чистая прибыль упала до 18 миллионов из-за цен на энергию.',
  },
  {
    question: 'Как обрезать виноградную лозу?',
    passage:
      'Лозу обрезают в конце февраля, до начала сокодвижения. Оставьте два сильных побега по восемь почек и привяжите их к нижней проволоке.',
  },
  {
    question: 'ヘッドホンはどうやって接続しますか？',
    passage:
      '電源ボタンを五秒間押し、ランプが青く点滅したら、スマートフォンの一覧からヘッドホンを選びます。二台まで同時に接続できます。満充電で三十時間再生できます。',
  },
  {
    question: '条約はいつ結ばれましたか？',
    passage:
      '十一年にわたる戦争の末、1713年の春に講和条約が結ばれた。王は島と二つの要塞を手放し、両国の商人は関税なしで取引できるようになった。',
  },
  {
    question: '冬天走山口需要什么轮胎？',
    passage:
      '从十一月到四月，只有装了冬季轮胎的车辆才可以通过山口。防滑链要放在后备箱里，看到蓝色标志牌就必须装上。警察会在收费站检查。',
  },
  {
    question: '继承姨妈的遗产要交多少税？',
    passage:
      '侄子、外甥等第二顺序继承人，超过两万免税额的部分按百分之十五缴税。申报表须在遗嘱开启后三个月内送到税务局。',
  },
  {
    question: 'รถรางเที่ยวสุดท้ายไปท่าเรือออกกี่โมง',
    passage: 'สาย 4 วิ่งระหว่างสถานีกลางกับท่าเรือทุกสิบนาที หลังสามทุ่มวิ่งทุกครึ่งชั่วโมง รถรางเที่ยวสุดท้ายออกเวลา 0.40 น.',
  },
  {
    question: 'ซักผ้าขนสัตว์ที่อุณหภูมิเท่าไร',
    passage: 'กลับด้านในของเสื้อออกแล้วซักด้วยมือหรือใช้โปรแกรมผ้าขนสัตว์ไม่เกิน 30 องศา อย่าบิด ให้ม้วนในผ้าขนหนูแล้วตากโดยวางราบ',
  },
  {
    question: 'Bài tập nào tốt cho người đau lưng?',
    passage:
      'Nằm ngửa, từ từ kéo một đầu gối về phía ngực và giữ hai mươi giây. Sau đó quỳ xuống và cong lưng như con mèo. Mỗi sáng mười lần là đủ; dừng lại nếu thấy đau.',
  },
  {
    question: 'Đi dự đám cưới nên mặc gì?',
    passage:
      'Chúng tôi cưới ngày 21 tháng 6 và rất mong các bạn đến dự! Lễ bắt đầu lúc hai giờ trong vườn cây, nên hãy mặc đồ nhẹ và đi giày hợp với bãi cỏ.',
  },
]
