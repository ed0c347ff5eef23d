import { expect, test } from 'vitest'
import { createWordKnowledge } from '../../shared/correction/word-knowledge.ts'
import { hangulToLatin } from '../../shared/hangul/two-set-keyboard.ts'
import { getDictionaryFolder } from '../system/paths.ts'
import { readDictionary } from './dictionary-file.ts'
import { type ExaminationOptions, TypoRules } from './typo-rules.ts'

const read = (language: string) => readDictionary(getDictionaryFolder(language))
const latin = { english: read('en'), others: ['en-gb', 'de', 'es', 'fr', 'it', 'pt', 'vi'].map(read) }
const rules = new TypoRules(createWordKnowledge({ ...latin, korean: read('ko') }))

/** As the text reads once its corrections are made. */
function correct(text: string, options: ExaminationOptions = {}, by = rules): string {
  const { corrections } = by.examine(text, { includeTrailingToken: true, ...options })
  return corrections.reduceRight((rest, { start, end, to }) => rest.slice(0, start) + to + rest.slice(end), text)
}

test.each([
  [
    'words that are only half written',
    ['im', 'enviro', 'dev', 'repo', '사람ㄷ', 'ㅏㅆㅌ', 'Liniensp', 'displaye', 'Colorsp'],
  ],
  [
    'other languages',
    [
      'durch ',
      'cuando ',
      'im Garten ',
      'Vorlage ',
      'quando ',
      'grafiek ',
      'dont il parle ',
      'Debian Live dont ',
      'Il a vu The Social Network dont ',
      'Nous avons parlé de ce film hier soir avec eux.\nThe Social Network, dont ',
      'wich ',
      'das Thier von ',
      'Er hat die Tasche im Bus ',
      'Le film dont tout le monde parle ',
      'Vi var i parken ',
      'Použít pravidla ',
    ],
  ],
  [
    'Korean',
    [
      '아들께 ',
      '딸께 ',
      '친구들께 ',
      '이달 말께 ',
      '여러분들께 ',
      '문안하러 ',
      '새로운 ',
      '했었는데요 ',
      '보내드리겠습니다 ',
      'React 새 버전 ',
      '평가 ',
      '구이랑 ',
      '셋다 ',
      '엣지 ',
      '셧다운을 ',
      '말을 잇습니다 ',
      '더 낫습니다 ',
      '박햇님 ',
    ],
  ],
  [
    'chat',
    [
      'ㅈㅅ합니다 ',
      'ㄴㄴ ',
      'ㅇㅈ ',
      'ㅁㅊㄷ ',
      'ㅇㄷㅇㄷ ',
      'ㅋㅋㅋ ',
      'ㅊㅋ드려요 ',
      '야ㅑㅑ ',
      '나 ㄴ 안가 ',
      '고마워ㅎ ',
      '좋아 :ㅂ',
      'ㄱ은 ',
    ],
  ],
  ['Korean that is wrong in another way', ['밥를 ', '여러분들게 ', '있ㅓ ', 'ㅏ까 ', 'ㅣㅇㅆ어 ', 'ㅆㄹ로 ']],
  [
    'technical words and names',
    ['gitlab ', 'smtp ', 'wifi ', 'gkstkd', 'gkstkd ', 'Fontwork ', 'QuickMask ', 'arr[ 0 '],
  ],
  [
    'names that end or begin like Korean',
    [
      'solverjs ',
      '새로운 payrollsdk ',
      '사내disk ',
      '이번에 goslate ',
      '[x-udisks-auth] ',
      'PLs ',
      '오늘 Flatpak ',
      '저는 redisk ',
    ],
  ],
  [
    'a small i that is no English word',
    ['i ', 'Vi bor i Sverige ', 'oggi i bambini ', 'we think part i. ', 'i Danmark ', 'Know how i/o '],
  ],
  ['않다 itself', ['않아요 ', '않다고 ', '않지만 ', '않네요 ', '않을 ', '않던데 ', '왠지 ']],
  ['English words that look misspelled', ['He lets ', 'the whats ']],
  ['people called like slips', ['It was made by Jony Ive ', 'Please ask Ms. Im ', 'Yesterday we met Im Soo-jung ']],
  ['abbreviations among English', ['I want smth ', 'the wltp range ', 'so tired zzz ']],
  ['names that begin a sentence', ['Flatpak ', 'Ahn ', 'Ok. Gkstkd ', 'Thsu and Rkt ', 'Dell ', 'Hello ']],
  ['capitals within a sentence', ['say Dkssud ']],
  ['addresses', ['dkssud@example.com ', 'src/main/dkssud ', 'dkssud.txt ', 'https://dkssud ']],
  ['words that are both, without a neighbour in the wrong mode', ['go 해 ', '새 ', '오늘 work ', 'to do ', '내 애 ']],
])('%s are left as they are', (_what, texts) => {
  expect(texts.filter((text) => correct(text) !== text)).toEqual([])
})

test.each([
  ['dkssudgktpdy', '안녕하세요'],
  ["i think I'm late because i ", "I think I'm late because I "],
  ["we know i'm ", "we know I'm "],
  ['않됩니다 않해요 않되요 않가요 않좋아요 ', '안 됩니다 안 해요 안 돼요 안 가요 안 좋아요 '],
  ['희안한 왠일 ', '희한한 웬일 '],
  ['회의는 10:30dp ', '회의는 10:30에 '],
  ['dkssud ', '안녕 '],
  ['rlaalstn qnwkdsla ', '김민수 부장님 '],
  ['dl ekdma cnffurdms ', '이 다음 출력은 '],
  ['sms qhsoTdjdy ', '는 보냈어요 '],
  ['dlTDjdy ', '있어요 '],
  ['wlsWKfh ', '진짜로 '],
  ['dlrj ', '이거 '],
  ['Wjsms rkqslek ', '저는 갑니다 '],
  ['Wjsms ', '저는 '],
  ['Dhsmfdms skfTlrk whgdk ', '오늘은 날씨가 좋아 '],
  ['Dkssudgktpdy ', '안녕하세요 '],
  ['안녕! "Wjsms rkqslek ', '안녕! "저는 갑니다 '],
  ['Eh dhkTdjdy ', '또 왔어요 '],
  ['GitHubdptj ', 'GitHub에서 '],
  ['안녕gktpdy ', '안녕하세요 '],
  ['zzz ', 'ㅋㅋㅋ '],
  ['오늘 3tl ', '오늘 3시 '],
  ['1ansdml ', '1문의 '],
  ['APIfmf ', 'API를 '],
  ['이번 meetingdmf ', '이번 meeting을 '],
  ['서버dp 회의sms ', '서버에 회의는 '],
  ['dlEk qhk ', '이따 봐 '],
  ['dd rkatkgkqslekd ', 'ㅇㅇ 감사합니당 '],
  ['vkfdmf wnrdmfrjrkxdk ', '팔을 죽을거같아 '],
  ['오늘 dhsmfmeeting ', '오늘 오늘meeting '],
  ['나는 ektl ', '나는 다시 '],
  ['이번 meeting ekfms ', '이번 meeting 다른 '],
  ['server tkdxo ', 'server 상태 '],
  ['tjfaud goTek ', '설명 했다 '],
  ['ㅗ디ㅣㅐ재깅 ', 'hello world '],
  ['ㅗ디ㅣㅐ', 'hello'],
  ['ㅗ디ㅐ ', 'hello '],
  ['래ㅡㄱ ', 'form '],
  ['이 메ㅔ ', '이 app '],
  ['촏차 솓 ㄱ데ㅐ ', 'check the repo '],
  ['ㅣㄷㅅ ㅡㄷ 애 소ㅑㄴ ', 'let me do this '],
  ["ㅑ'ㅡ 해ㅑㅜㅎ 새 재가 ㅜㅐㅈ ", "I'm going to work now "],
  ['솓 쨔소 ', 'the With '],
  ['랴ㅣㅅㄷㄱ ㅠㅛ ㅅㅁㅎ ', 'filter by tag '],
  ['ㄹㄲㄸㄸ ', 'FREE '],
  ['keyㅠㅐㅁㄱㅇ ', 'keyboard '],
  ['meetinㅎ in새 ', 'meeting into '],
  ['ㅁㅔㅑ를 ', 'API를 '],
  ['이번 퍄ㅖ는 ', '이번 VIP는 '],
  ['ㅑㅆ는 ㅆㅍ를 ㅕ뉴를 ', 'IT는 TV를 USB를 '],
  ['ㅔㅇㄹ파일 ', 'PDF파일 '],
  ['눈를 ', 'SNS를 '],
  ['네갸ㅜㅎ에서 ', 'spring에서 '],
  ['회의ㅅㄷㄴㅅ ', '회의test '],
  ['ㅏㅆㅌ로 ㅑㄸㄸㄸ를 혜ㅕ 혰에서 ㅖㅊㅁ ㅒㅒㅡ으로 ', 'KTX로 IEEE를 GPU GPT에서 PCA OOM으로 '],
  ['오늘 새 ㄴㄷㄱㅍㄷㄱ 에 명령 ㅡㅐㅇ디 을 ', '오늘 새 server 에 명령 model 을 '],
  ['이 ㅡㅐㅇ디은 ㄴㄷㄱㅍㄷㄱ에 낸 ㄱ데ㅐㄱㅅ 때 ', '이 model은 server에 낸 report 때 '],
  ['애 ㅛㅐㅕ ㅏㅜㅐㅈ ', 'do you know '],
  ['ㅑ 소ㅑㅜㅏ 내 ', 'I think so '],
  ['ㅡㄷㄷ샤ㅜㅎ ㄱ데ㅐㄱㅅ 해 주세요 ', 'meeting report 해 주세요 '],
  ['rkatkgkqslek so much ', '감사합니다 so much '],
  ['값은 0.05fh ', '값은 0.05로 '],
  ['TMdms dhsmf ', 'TM은 오늘 '],
  ['ㄲ므 ', 'RAM '],
  ['갈께 할께요 ', '갈게 할게요 '],
  ['제가 연락드릴께요 ', '제가 연락드릴게요 '],
  ['안되요 되서 뵈요 ', '안돼요 돼서 봬요 '],
  ['I think we dont ', "I think we don't "],
  ['I cant ', "I can't "],
  ['I think ive ', "I think I've "],
  ['Slack에서 맡은 역활 ', 'Slack에서 맡은 역할 '],
  ['My brother Jiho and I moved here, adn ', 'My brother Jiho and I moved here, and '],
  ['Please change the enviroment ', 'Please change the environment '],
  ['됬다 있읍니다 몇일 ', '됐다 있습니다 며칠 '],
  ['끝낫습니다 햇어요 됫는데 변경되엇습니다 ', '끝났습니다 했어요 됐는데 변경되었습니다 '],
  ['없슴니다 바람니다 감사함니다 ', '없습니다 바랍니다 감사합니다 '],
  ['오늘 rufwo 부탁드려요 ', '오늘 결재 부탁드려요 '],
  ['회ㅇ의는 ', '회의는 '],
  ['안녕하세ㅛ ', '안녕하세요 '],
  ['잘 모르겠어ㅛ ', '잘 모르겠어요 '],
  ['teh recieve ', 'the receive '],
  ['Thsi ', 'This '],
])('%j becomes %j', (typed, meant) => {
  expect(correct(typed)).toBe(meant)
})

test('short everyday messages come back by themselves', () => {
  const messages = '왜? 다시 너무 현재 화면 모델 카톡 이미 모두 마음 얘기 어디 그래 나도'.split(' ')
  expect(messages.filter((message) => correct(`${hangulToLatin(message)} `) !== `${message} `)).toEqual([])
})

test('only terminals have commands of Vim', () => {
  expect([correct(':ㅈㅂ', { terminalMode: true }), correct(':ㅈㅂ')]).toEqual([':wq', ':ㅈㅂ'])
})

test('a word that is both goes with what was corrected before it', () => {
  expect(correct('있어요 go ')).toBe('있어요 go ')
  expect(
    correct('여기 있어요 go ', {
      corrected: [
        { start: 0, end: 2 },
        { start: 3, end: 6 },
      ],
    }),
  ).toBe('여기 있어요 해 ')
  expect(rules.examine('hello world ', { corrected: [{ start: 0, end: 11 }] }).corrections).toEqual([])
})

test('whoever writes no Korean has nothing read in another keyboard mode', () => {
  const without = new TypoRules(createWordKnowledge(latin))
  expect(without.examine('Am Mitwoch ', {}).hints).toEqual([])
  expect(correct('I say dkssud teh ', {}, without)).toBe('I say dkssud the ')
})

test("the user's own words replace none of a dictionary", () => {
  rules.learnOwnWords([{ text: 'with remove sheet quiet world remote', count: 9 }])
  expect(correct('width sheets quite wrold ')).toBe('width sheets quite world ')
  expect(correct('durst worin remoto ')).toBe('durst worin remoto ')
  rules.learnOwnWords([])
})

test('of a model only slips are taken, towards words that there are', () => {
  const read = (text: string, answer: string) =>
    rules.readModelAnswer(text, answer, ['Rhe']).map(({ from, to }) => `${from}=${to}`)
  expect(read('see wrold now ', '1. "wrold" => "world"')).toEqual(['wrold=world'])
  expect(read('a quite day ', 'quite => quiet')).toEqual([])
  expect(read('zur Strase ', 'Strase => Straße')).toEqual(['Strase=Straße'])
  expect(read('das Gerüts ', 'Gerüts => Gerüst')).toEqual(['Gerüts=Gerüst'])
  expect(read('der Vertarg ', 'Vertarg => Vertrag')).toEqual(['Vertarg=Vertrag'])
  expect(read('der Kundentermin ', 'Kundentermin => Kundentermine')).toEqual([])
  expect(read('une réponse für die Strasse ', 'réponse => répons\nfür => fur\nStrasse => Straße')).toEqual([])
  expect(read("à l'ecole ", 'ecole => école')).toEqual(["l'ecole=l'école"])
  expect(read('tout ferme ajourd’hui ', "ajourd'hui => aujourd'hui")).toEqual(['ajourd’hui=aujourd’hui'])
  expect(read('회의 회으는 ', '회의 => 회이\n회으 => 회의')).toEqual(['회으는=회의는'])
  expect(read('see ㅗ디ㅐ ', 'helo -> hello')).toEqual(['ㅗ디ㅐ=hello'])
  expect(read('ㅈㅅ합니다 rhe @wrold ', 'ㅈㅅ합니다 => 죄송합니다\nrhe => the\nwrold => world')).toEqual([])
})

test('a model learns how suspicious words read in the other layout', () => {
  expect(rules.examine('네갸ㅜㅎ에서 dkssudgktpd ㅋㅋ 오늘 hello ㅗ디ㅐ ㅗ디ㅐ ', {}).hints).toEqual([
    '- "네갸ㅜㅎ에서" (영문 자판 키 입력값: "spring에서")',
    '- "dkssudgktpd" (한글 자판 조합값: "안녕하셍")',
    '- "ㅗ디ㅐ" (영문 자판 키 입력값: "helo")',
  ])
})
