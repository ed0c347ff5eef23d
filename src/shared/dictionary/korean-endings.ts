/** Sources of patterns for what Koreans write behind a noun without a blank. */
const oneOf = (words: string) => `(?:${words.trim().split(/\s+/).join('|')})`

const SUFFIX = '(?:님|씨|들|쪽|측)?'
const PARTICLE = oneOf(`
  은커녕 는커녕 커녕 은 는 이랑 이나마 이나 이라도 이든지 이든 이야말로 이야 이여 이 가 을 를 의 도 만큼 만치 만 와 과 랑 하고
  에게서 에게로 에게 에겐 에서 에선 에다가 에다 에 엔 한테서 한테 한텐 께서 께선 께 더러
  으로부터 으로서 으로써 으로 으론 로부터 로서 로써 로 론 부터 까지 마다 마저 조차 처럼 같[이은] 보다 대신 밖에 뿐 대로 치고 끼리 쯤
  나마 나 라도 든지 든 야말로 야 여 요`)
/** "To be" and "to do", in any of their forms. */
const VERB = '(?:이|인|일|임|입니|였|예요|여서|하|해|했|한|할|합|함|되|돼|됐|된|될|됩)[가-힣]*'
/** "To be" behind a vowel, where nothing but its ending is left. */
const BARE_ENDING = `${oneOf(`
  다고 다는 다면 다 라고 라는데 라는 라며 라면서 라면 라서 라니까 라니 라든지 라든가 라던데 라 란 랍니다 래 래요 니까 니 냐고 냐 면서 면 며
  고 거든 거나 거니와 게 구나 구만 군 네 는데 더니 더라고 더라 던데 던 든가 자마자 자 잖아 죠 시죠 겠죠 겠네 지만 지 나`)}요?`
/** With these an open last syllable may be a verb's: 손이 시리면, 키가 자라고. Names from abroad end otherwise. */
const ENDS_LIKE_VERB = /[가기꾸나내누대되두라르루리매메배보비새서세쉬시쓰오우이주지추치캐켜크키트펴피프쁘하해]$/
/** What is had, used or held by somebody or something whose name stands before it. */
const HEAD = oneOf(`
  계정 주소 비밀번호 아이디 서버 파일 폴더 문서 자료 데이터 저장소 사이트 홈페이지 페이지 링크 앱 프로그램 서비스 버전 코드 화면 메뉴 버튼 창
  설정 기능 오류 에러 문제 업데이트 설치 로그인 가입 결제 구독 연동 접속 알림 메시지 메일 채널 그룹 프로젝트 회의 교육 발표 일정
  사용자 사용법 사용 이용자 이용 고객 담당자 담당 관리자 관리 직원 개발자 개발 회사 본사 지사 매장 제품 가격 요금 광고 관련 전용 기반
  회장 사장 대표 이사 본부장 부장 차장 과장 팀장 실장 대리 사원 주임 선생 교수 박사 원장 기자 변호사 감독 선수 작가 학생 팀`)

const isOpen = (syllable: string) => (syllable.charCodeAt(0) - 0xac00) % 28 === 0

/** With anything else the noun is a part of another word: 시리 is none of 시리즈. */
export function koreanEndingAfter(noun: string): string {
  const isOpenNoun = isOpen(noun.slice(-1))
  const particles = `${PARTICLE}{0,4}${isOpenNoun ? '' : '아?'}`
  const toBe = isOpenNoun && !ENDS_LIKE_VERB.test(noun) ? `${VERB}|${BARE_ENDING}` : VERB
  return `(?:${HEAD})?${SUFFIX}${particles}(?:${toBe})?`
}
