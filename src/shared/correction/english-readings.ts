import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { matchCase } from './misspellings.ts'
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
  '쏟=The ㅉㄷ=We 쪼두=When 쏘두=Then 쨔소=With ㅒㅜ=On ㅒㄹ=Of ㅒㄱ=Or ㅒㅏ=Ok ㅒㅗ=Oh ㅡㄱ=Mr ㅡㄱㄴ=Mrs 쫴=Who 쏘됴=They',
)

/** Frequent words of an English text. */
export const CONTEXTUAL_SYLLABLE_ENGLISH = wordPairs(`
  소두=then 조두=when 견=run 재깅=world 재가=work 쟈소=with 소드=them 소무=than 미내=also 애주=down 새주=town 챠쇼=city 챔초=coach 쳐기=curl
  뭉=and 랙=for 야노=dish 다노=dash 내차=sock 야나=disk 사나=task
`)

/** English words and names whose keys write common syllables, which make no Korean word though. */
const WORDS_LIKE_NO_KOREAN = wordList(`
  absent absorb absorbent absorbs absurdity aid airfield airtight airy alarm alarms alright amend amendment ancient
  aneurysm angel angels angry antisocial antiviral antivirus apricot apt audit auditor auditory authenticity autism
  auto autos chairman chairmen chant chaos chapel chapels charisma charity charm charms chasm chasms clams clang
  clarify clarity clash clean cleans clench clerks cocoa coral cordial corn corneal corridor curb curbs curls custody
  cutback cuticle cutlery cycle diary diffident dirty disco discos discus dismal dismantle dismay disparity dispel
  dissident disturb disturbs ditch ditto ditty django dogma downright downtown downturn downturns dual dustpan dusty
  duty eighth eighths eighty elegy elemental enamels enchant enchantment endowment enrich ensign entitle entitlement
  entity entry euro euros euthanasia eyelash fight figment fireman firemen firms fit flair flake flash flask foam
  foams forehand forgo forgot formal formals forms forth forthright forthwith fortify forty fuchsia fuel fuels furry
  fury fussy giant giddy girlfriend girls glacial gladiator gland glen glens gospel gospels gusty gutsy quake quantify
  quantity quench rigid risen risks ritual rituals rodent rosemary rosy rural rusty shack shacks shadowy shady
  shakedown shakedowns shaken shamans shamrock shamrocks shanghai sharp sharpen sharpens sharps sigh sight sigma
  signal signals signatory signs sir siren sirens skepticism slab slabs slams slang slant slap slaps slapstick slash
  slept smack smacks smash snack snacks snake snap snaps sneak sneaks spam spams span spans spasm spatial spawn spawns
  spent sprang spray sprays sufficiency sufficient survivor suspend theme theorem theorems thorn thorns thrifty
  throttle throwback throwbacks thrown thru thrush tidy tight tighten tightens titan titans title torch tornado torus
  totals toxicity turkey turns turtle tutor tutorial tutorials vigor viral virtual virus visitor visual visuals whale
  wick widen widens width widths wiry workday workdays works worm worth
  alan angela chris christian christians clark claudia diana diane disney england russia russian susan sydney zurich
`)

const syllableEnglish = new Map(Array.from(WORDS_LIKE_NO_KOREAN, (word) => [latinToHangul(word).text, word]))

/** The English behind common syllables that make no Korean word, also when it began with Shift held. */
export function readMeaninglessSyllables(word: string): string | null {
  const small = syllableEnglish.get(word)
  if (small) return small
  const keys = hangulToLatin(word)
  if (!/^[QWERTOP][a-z]{3,}$/.test(keys)) return null
  const typed = latinToHangul(keys.toLowerCase()).text
  const english =
    STANDALONE_SYLLABLE_ENGLISH.get(typed) ?? CONTEXTUAL_SYLLABLE_ENGLISH.get(typed) ?? syllableEnglish.get(typed)
  return english ? matchCase(keys, english) : null
}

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

/** Korean words that are English only in a phrase. */
export const PHRASE_SYLLABLE_ENGLISH = wordPairs('행=god 걍=rid')

/** Phrases that tell what was meant by a word that is both English and, typed in Korean mode, Korean. */
export const ENGLISH_PHRASES: ReadonlySet<string> = new Set([
  ...phrases('do did so go to', 'a i the this that these those he she we you they it my your his her our their its'),
  ...phrases('do did', 'not any anyone anybody'),
  ...phrases('so', 'long far much many what if when is are was does why'),
  ...phrases('go', 'to on back ahead away through for and home'),
  ...phrases('got', 'it the a'),
  ...phrases("to let's i we you they can could will would should must don't please", 'go'),
  ...phrases('think hope do doing did said even', 'so'),
  ...phrases('my thank oh', 'god'),
  ...phrases('get gets got getting be', 'rid'),
])

/** What acronyms typed with Shift turn into; none of them is a Korean noun. */
export const NON_KOREAN_NOUN_ACRONYM_STEMS = wordPairs(`
  츤=CMS 먀=AI 틔=XML 뗘=EU 뎌=EU 넴=SPA 섐=SPA 젳=VPC 춗=CORS
`)

function phrases(firstWords: string, secondWords: string): string[] {
  return firstWords.split(' ').flatMap((first) => secondWords.split(' ').map((second) => `${first} ${second}`))
}
