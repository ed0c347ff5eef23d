import { wordList, wordPairs } from './word-list.ts'

/** Pairs of jamo that no Korean word or abbreviation uses. */
export const LOOSE_JAMO_TWO_LETTER_ENGLISH = wordPairs(`
  ㅑㄹ=if ㅑㅅ=it ㅑㅜ=in ㅑㄴ=is ㅐㄹ=of ㅐㅜ=on ㅐㄱ=or ㅐㅏ=ok ㅜㅐ=no ㅕㅔ=up ㅕㄴ=us ㅈㄷ=we ㅠㄷ=be ㅡㄷ=me ㅗㄷ=he ㅠㅛ=by ㅡㅛ=my ㅗㅑ=hi ㅁㅅ=at
  ㅁㄴ=as ㅣㄴ=ls ㅎ샤=git ㅁㅑ=AI ㅕㅑ=UI ㅕㅌ=UX ㅇㅠ=DB ㅔㅊ=PC ㅖㅊ=PC ㅅㅍ=TV ㅆㅍ=TV ㅑㅇ=ID ㅑㅔ=IP ㅑㅖ=IP ㅐㄴ=OS ㅒㄴ=OS ㅔㄱ=PR ㅖㄱ=PR
  ㅊㅑ=CI ㅍㅡ=VM ㅔㅡ=PM ㅖㅡ=PM ㅔㅐ=PO ㅖㅐ=PO ㅗㄱ=HR ㅑㄱ=IR ㅇㅡ=DM ㅡㅇ=MD ㅔㅇ=PD ㅖㅇ=PD ㅍㅔ=VP ㅍㅖ=VP ㅠㅡ=BM ㅑㅡ=I'm
`)

/** Common syllables that make no Korean word. */
export const STANDALONE_SYLLABLE_ENGLISH = wordPairs(`
  재깅=world 쟈소=with 소됴=they 갸홋=right 녀초=such 생묘=today 낵교=sorry 잭교=worry 쟈노=wish 래쳔=focus 랙댜후=foreign 디드둣=element
  내챠미=social 소대교=theory 며쇄갸쇼=authority 랴흠=figma 님차=slack 네둥=spend 초먁=chair 댜홋=eight 랴딩=field 랴그=firm 랴노=fish
  래그=form 래가=fork 햐기=girl 해미=goal 갸초=rich 갸나=risk 개차=rock 애차=dock 냐차=sick 샤차=tick 녀차=suck 셔차=tuck 자노=wash 차노=cash
  겨노=rush 노맏=shake 냐후=sign 샛미=total 셔구=turn 츠맏=cmake 녀애=sudo 좨=who 먁=air 앳=dot 므=am
`)

/** How sentences begin, with Shift held; no Korean words either. */
export const CAPITALISED_ENGLISH = wordPairs(
  '쏟=The ㅉㄷ=We 쪼두=When 쏘두=Then 쨔소=With ㅒㅜ=On ㅒㄹ=Of ㅒㄱ=Or ㅒㅏ=Ok 쫴=Who 쏘됴=They',
)

/** Frequent words of an English text; the first lines may be Korean elsewhere, the rest only looks like it. */
export const CONTEXTUAL_SYLLABLE_ENGLISH = wordPairs(`
  소두=then 조두=when 견=run 재깅=world 재가=work 쟈소=with 소드=them 소무=than 미내=also 애주=down 새주=town 챠쇼=city 챔초=coach 쳐기=curl
  뭉=and 랙=for 야노=dish 다노=dash 내차=sock 야나=disk 사나=task
  밈그=alarm 밈근=alarms 뭏교=angry 칟무=clean 칟문=cleans 쵸칟=cycle 둣교=entry 랴홋=fight 냐후미=signal 냐후민=signals 샤홋=tight
  샤싣=title 잭소=worth 촘갸쇼=charity 셔새갸미=tutorial 셔새갸민=tutorials 퍄녀미=visual 퍄녀민=visuals 무챠둣=ancient 초먀그무=chairman
  침갸료=clarify 침갸쇼=clarity 두샤쇼=entity 랙햇=forgot 랙소=forth 벼무샤쇼=quantity 냐홋=sight 냐훈=signs 네둣=spent 녈랴챠둣=sufficient
  녀네둥=suspend 뮨둣=absent 뮤내규=absorb 므두으둣=amendment 뭏디=angel 책갸액=corridor 햐뭇=giant 햐길갸둥=girlfriend 퍅셔미=virtual
  퍄견=virus 퍄냐색=visitor 며얏=audit 애주새주=downtown 댜호소=eighth 댜호쇼=eighty 소듣=theme 쟝소=width 넴샤미=spatial 퍅미=viral
`)

/** English after an English word. */
export const ENGLISH_CLAUSE_SINGLE_SYLLABLE = wordPairs(`
  새=to 애=do 무=an 뭉=and 랙=for 좨=who 양=did 햇=got 둥=end
`)

/** English only between two English words. */
export const SURROUNDED_SINGLE_SYLLABLE_ENGLISH = wordPairs(`
  새=to 무=an 므=am 내=so 애=do 해=go
`)

/** Before these the Korean word 새 (new) makes no sense, so that it is "to". */
export const TO_FOLLOWING_ENGLISH_WORDS = wordList(`
  be do go have get make see know take find give tell try ask need feel leave put keep let begin seem help talk
  start hear run move live hold bring write sit stand lose pay meet learn lead watch follow stop speak read allow
  add spend grow open walk win offer remember buy wait serve send expect build stay reach remain use work check fix
  test deploy the me you us them him her it this that my your our their his
`)

/** What acronyms typed with Shift turn into; none of them is a Korean noun. */
export const NON_KOREAN_NOUN_ACRONYM_STEMS = wordPairs(`
  츤=CMS 먀=AI 틔=XML 뗘=EU 뎌=EU 넴=SPA 섐=SPA 젳=VPC 춗=CORS
`)
