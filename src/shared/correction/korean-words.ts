import { wordList } from './word-list.ts'

const FIRST_LEAD_BYTE = 0xb0
const LAST_LEAD_BYTE = 0xc8
const FIRST_TRAIL_BYTE = 0xa1
const LAST_TRAIL_BYTE = 0xfe

/** The 2,350 syllables of the Korean standard code KS X 1001: all that ordinary Korean needs. */
const COMMON_SET: ReadonlySet<string> = new Set(
  new TextDecoder('euc-kr').decode(
    Uint8Array.from(
      span(FIRST_LEAD_BYTE, LAST_LEAD_BYTE).flatMap((lead) =>
        span(FIRST_TRAIL_BYTE, LAST_TRAIL_BYTE).flatMap((trail) => [lead, trail]),
      ),
    ),
  ),
)

export function isCommonHangulSyllable(character: string): boolean {
  return COMMON_SET.has(character)
}

function span(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}

/** Words that are Korean whatever stands around them. */
export const CORE_KOREAN_WORDS: ReadonlySet<string> = wordList(`
  잘 왜 뭐 해 네 안 못 더 덜 꼭 딱 좀 참 곧 늘 다 는 은 를 을 에 의 가 이 도 만 과 와 로 할 한 된 될 건 거 걸 것 수 때 곳 분 시 일 월 년 번 개 명 남 여 나 너 안녕 한글 오늘
  내일 어제 지금 우리 그냥 진짜 정말 너무 많이 조금 아주 가장 제일 다시 먼저 이미 아직 벌써 계속 함께 같이 혼자 바로 직접 모두 모든 전부 각각 서로 혹시 아마 역시 물론 일단 우선 거의 전혀 결국
  마침 날씨 좋아 좋은 좋고 좋네 맞아 맞네 맞고 있다 있어 있네 있고 있는 없다 없어 없네 없고 없는 같아 같은 같네 사랑 먹어 먹고 먹자 이건 이거 그건 그거 저건 저거 어떻 어떤 어디 언제 누구 무슨
  얼마 시간 사람 생각 마음 이야기 얘기 혜택 닥터 했죠 했어 했다 조지 촉매 소견 거야 거다 할까 까지 부터 에서 에게 으로 바뀌 바뀌도 바꿨어 꿀을 따라서 쌍꺼풀 어떨까요 쓰라고 모서리쪽이 예를 걔네
  계란 예외 밖에 쓰는 꾸는 씨에 쌀을 씨는 꺼내다 쪼개다 쓰레기 껴안고 띠동갑 뾰족한 삐에로 삐졌어 쪄먹다 쪄버렸어 찔렀어 쭈그리고 또공룡이 쓰정책 씨서버 현재 현재는 맘에 곁에 잘가 끝에서 쐈어요 회의
  자료 공유 확인 진행 작업 문제 기능 설정 화면 내용 결과 부분 경우 정도 필요 가능 사용 추가 수정 삭제 완료 시작 연결 선택 입력 출력 변환 자동 기본 지원 모델 음성 인식 번역 요약 기록 사전 서버
  파일 카톡 월드 폰트 인증 정책 포럼 메시지 컴포넌트 발표 준비 스프린 문의 라디오 고마워 반갑습니다 감사합니다 안녕하세요 그런데 그래서 그리고 하지만 그러면
`)

/**
 * Words whose end looks like a particle that doesn't fit, so that they would pass for an acronym typed in
 * Korean mode: 평가 for "VUD가".
 */
export const KOREAN_WORDS_LIKE_ACRONYMS: ReadonlySet<string> = new Set([
  ...wordList(`
    감가 강가 갯가 구이 구이랑 군가 길가 끝나 냇가 농가 눈가 단가 담가 들를 등가 딸랑 만가 명가 물가 민가 별가 병가 본가 분가 불가
    빨라 빨라는 빨랑 뿔나 삼가 상가 생가 성가 송가 신나 신라 신라는 신랑 앳된 앳될 앳되어 양가 연가 염가 음가 응가 이과 이과는 이은 이을 인가 일가 입가 잠가 장가
    전가 정가 종가 증가 진가 짤랑 찬가 참가 창가 첨가 출가 촌가 친가 통가 틔다 평가 향가 흉가
  `),
  ...withEndings('있했갔왔봤났샀탔썼컸됐졌섰줬잤찼껐켰쳤폈뒀텄떴였겠', '나 는'),
  ...withEndings('깎깔꺾꼽꽂꿇끊끌끓땋떨뚫뜯빨빻뺏뻗뽑뿜신쌓썰쏟쓸씹씻쫓찢찧틔', '나 는 라 라고 란'),
  ...withEndings('까깨꼬꾀끼떼뜨싸쏘쓰짜쪼', '이나 이라 이라고 이란'),
])

/** Words of one syllable that are certain enough beside other Korean. Those whose keys are a command or a code (그, 두) are not. */
export const SHORT_KOREAN_WORDS: ReadonlySet<string> = wordList(`
  및 첫 각 맨 옛 큰 빈 찬 본 준 쓸 갈 볼 쓴 온 둘 셋 넷 열 백 천 억 표 선 줄 끈 장 행 중 점 후 끝 키 위 쪽 창 원 역 당 연 총 값 웹 색
  맵 등 책 틀 또 앞 뿐 즉 밑 손 꽃 뒤 외 말 집 방 물 불 길 밥 술 옷 몸 입 귀 발 팔 땅 꿈 돈 곡 글 답 뜻 맛 반 병 봄 빛 산 상 세 셀 속
  숨 쌀 양 옆 왕 잔 잠 정 짐 짝 칸 탭 편 품 향 힘 몇 데 듯 좋 쭉 주 축 알 식 흰 끌 팁 폭 휠 홈 큼 곱 합 변 통 간 전 달 둔 올 클 뺄 줘 복 문
  봐 돼 야 응 음 팀 차 게 넌 난 널 날 니 제 저 지 얘 걔 쟤 뭘 헐 넵 앗 엇 아 오 우 흠 엉 밤 비 별 배 코 목 막 푹 확 딴 싹 됨 함 임 줌
  감 왔 봤 줬 했 갔 잤 샀 살 컵 앱 빵 폰 톡 짱 쫌 님 씨 형 넘 젤 울 딸 쯤 밖 뭔
`)

function withEndings(stems: string, endings: string): string[] {
  return Array.from(stems).flatMap((stem) => endings.split(' ').map((ending) => stem + ending))
}
