import { splitSyllable } from '../hangul/jamo.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordPairs } from './word-list.ts'

/** 않 begins no word but 않다 itself, and none of its endings begins like these verbs. */
const NOT_BEFORE_VERB =
  /^않(?=[하한할합함해했되된될됩됨돼됐가간갈갑갔먹좋보본볼봅봐봤오온올옵와왔맞쓰쓴쓸써썼줘줬읽믿찾예받])/

type Spelling = readonly [pattern: RegExp, replacement: string]

/** Wrong in every sentence, though dictionaries can take it apart into words. Applied one after another. */
const IMPOSSIBLE_KOREAN: readonly Spelling[] = [
  [/됬/g, '됐'],
  [/되(?=[요서]$)/, '돼'],
  [/뵈요$/, '봬요'],
  [/([있없했됐])읍니다$/, '$1습니다'],
  [/^어떻해/, '어떡해'],
  [/^어의없/, '어이없'],
  [NOT_BEFORE_VERB, '안 '],
]

const KOREAN_MISSPELLINGS: readonly Spelling[] = [
  ...IMPOSSIBLE_KOREAN,
  [/^괜찬(?=[아았으은다네지고])/, '괜찮'],
  [/^금새$/, '금세'],
  [/^몇일/, '며칠'],
  [/^왠(?!지)/, '웬'],
  [/^웬지/, '왠지'],
  [/^희안(?=[하한할합함해했])/, '희한'],
  [/^설겆이/, '설거지'],
  [/^역활/, '역할'],
  [/^오랫만/, '오랜만'],
  [/^일일히/, '일일이'],
  [/^궂이$/, '굳이'],
  [/^문안하/, '무난하'],
]

export const ENGLISH_MISSPELLINGS: ReadonlyMap<string, string> = wordPairs(`
  teh=the adn=and taht=that hte=the thier=their recieve=receive recieved=received seperate=separate
  definately=definitely occured=occurred untill=until wich=which becuase=because beacuse=because tommorow=tomorrow
  tomorow=tomorrow goverment=government enviroment=environment accomodate=accommodate wierd=weird freind=friend
  beleive=believe acheive=achieve adress=address begining=beginning calender=calendar comming=coming
  concious=conscious existance=existence familar=familiar finaly=finally foward=forward happend=happened
  immediatly=immediately independant=independent knowlege=knowledge neccessary=necessary necesary=necessary
  noticable=noticeable occassion=occasion persue=pursue posession=possession publically=publicly realy=really
  recomend=recommend refered=referred relevent=relevant succesful=successful successfull=successful
  suprise=surprise truely=truly withold=withhold cant=can't cannt=can't cann't=can't dont=don't donnt=don't
  donn't=don't doesnt=doesn't didnt=didn't wont=won't isnt=isn't wasnt=wasn't werent=weren't havent=haven't
  hasnt=hasn't hadnt=hadn't couldnt=couldn't wouldnt=wouldn't shouldnt=shouldn't arent=aren't thats=that's
  whats=what's hes=he's shes=she's lets=let's im=I'm ive=I've youre=you're theyre=they're thanx=thanks pls=please
  plz=please wiht=with woudl=would coudl=could shoudl=should jsut=just konw=know nwo=now waht=what whcih=which
  thsi=this tihs=this alos=also aslo=also abotu=about baout=about becasue=because yuo=you yoru=your soem=some
  smoe=some ahve=have hvae=have wnat=want gonig=going goign=going thnak=thank thnaks=thanks meeitng=meeting
  meetign=meeting udpate=update updaet=update reprot=report
`)

/** The replacement written as the word was: all capitals, a capital first, or as it stands. */
export function matchCase(typed: string, replacement: string): string {
  if (typed.length > 1 && typed === typed.toUpperCase()) return replacement.toUpperCase()
  const [first, rest] = [typed.slice(0, 1), typed.slice(1)]
  const isCapitalised = first === first.toUpperCase() && rest === rest.toLowerCase()
  return isCapitalised ? replacement.slice(0, 1).toUpperCase() + replacement.slice(1) : replacement
}

const spell = (word: string, spellings: readonly Spelling[]) =>
  spellings.reduce((text, [pattern, right]) => text.replace(pattern, right), word)

/** 갈께 is spoken so, and written 갈게. */
function fixLKke(word: string): string | null {
  const [, stem = '', polite = ''] = /^(.*[가-힣])께(요?)$/.exec(word) ?? []
  return splitSyllable(stem.slice(-1))?.[2] === 'ㄹ' ? `${stem}게${polite}` : null
}

/** With 께 they are people who are honoured, or times: 말께 is around the end of a month. */
const NOUN_BEFORE_KKE = /(?:^(?:딸|달|일|날)|들|말)께/

/** 했다 without Shift, and 합니다 as it is spoken: the right final consonant is the next one of the alphabet. */
function fixFinals(word: string): string {
  const next = (final: string) => (syllable: string) =>
    splitSyllable(syllable)?.[2] === final ? String.fromCharCode(syllable.charCodeAt(0) + 1) : syllable
  return word
    .replace(/[가-힣](?=니[다까]$)/, next('ㅁ'))
    .replace(/(?![셋엣]|^셧)[가-힣](?=[습어었으을음는지고다네던죠거기나냐니더군][가-힣]*$)/g, next('ㅅ'))
}

export function fixImpossibleKorean(word: string, { isKorean }: Pick<WordKnowledge, 'isKorean'>): string | null {
  const spelled = spell(word, IMPOSSIBLE_KOREAN)
  if (spelled !== word) return spelled
  const promise = NOUN_BEFORE_KKE.test(word) ? null : fixLKke(word)
  return promise && isKorean(promise) ? promise : null
}

export function fixKnownMisspelling(word: string): string | null {
  if (/[가-힣]/.test(word)) {
    const spelled = spell(word, KOREAN_MISSPELLINGS)
    const corrected = fixLKke(spelled) ?? spell(fixFinals(spelled), IMPOSSIBLE_KOREAN)
    return corrected === word ? null : corrected
  }
  // "PLs" and the like are names.
  if (!/^(?:[A-Za-z]?[a-z']+|[A-Z']+)$/.test(word)) return null
  return inTypedCase(word, ENGLISH_MISSPELLINGS.get(word.toLowerCase()))
}

function inTypedCase(typed: string, correction: string | undefined): string | null {
  if (correction === undefined) return null
  return correction.startsWith("I'") ? correction : matchCase(typed, correction)
}
