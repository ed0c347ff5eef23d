import { cutText } from '../cut-text.ts'
import { collapseBlanks } from '../typing/text/characters.ts'
import { splitKeepingTail } from '../typing/text/writing-context.ts'

/** What the text that a prompt shows doesn't tell of a long document. */
interface DocumentContext {
  /** How the document begins; empty when that is shown anyway. */
  opening: string
  /** The names, dates and numbers in it, the one nearest to the caret first. */
  facts: string[]
}

const TITLES =
  '대표님|대표|사장님|이사님|이사|부장님|부장|차장님|차장|과장님|과장|대리님|대리|팀장님|팀장|실장님|실장|' +
  '매니저님|매니저|책임님|책임|선임님|선임|수석님|수석|교수님|선생님|님|씨'
const UNITS = '원|달러|불|%|퍼센트|개|명|건|대|장|부|시간|분|초|일|주|개월|GB|MB|TB|km|kg'
const HEADERS = '참석자|참석|참여자|참여|담당자|담당|수신|참조|받는 ?사람|작성자|발표자|[cC][cC]|[Aa]ttendees|[Tt]o'

/** What a continuation most easily gets wrong. */
const FACT_PATTERNS: readonly RegExp[] = [
  new RegExp(`[가-힣]{2,4} ?(?:${TITLES})(?=$|[^가-힣]|[이가은는을를의에께도와과랑한로만])`, 'g'),
  /\d{4}[-./년] ?\d{1,2}[-./월] ?\d{1,2}일?/g,
  /\d{1,2}월 ?\d{1,2}일(?: ?\([월화수목금토일]\))?/g,
  /(?:이번|다음|지난|다다음) ?주 ?[월화수목금토일]요일/g,
  /(?:오전|오후|저녁|아침|낮|밤) ?\d{1,2}시(?: ?\d{1,2}분| ?반)?/g,
  /\d{1,2}:\d{2}(?: ?[AaPp][Mm])?/g,
  new RegExp(
    `\\d[\\d,.]*(?: ?[만천억조])? ?(?:${UNITS})(?=$|[^가-힣A-Za-z]|[이가은는을를의에도와과로만입짜쯤씩])`,
    'g',
  ),
  /\bv?\d+\.\d+(?:\.\d+)+\b/g,
  /\b[A-Z]{2,}[A-Za-z0-9]*\b/g,
  /\b[A-Z][a-z]+[A-Z][A-Za-z0-9]*\b/g,
  new RegExp(`(?:${HEADERS})\\s*[:：]\\s*[^\\n]{2,80}`, 'g'),
  /["'“‘「『][^\n"'“”‘’「」『』]{2,24}["'”’」』]/g,
]
const NEVER_FACTS: readonly string[] = ['OK', 'PM', 'AM', 'I', 'ASAP']
const OPENING_QUOTE = /^["'“‘「『]/
const CLOSING_QUOTE = /["'”’」』]$/
/** "I" and "A" are English words. */
const NUMBER_OR_CODE = /\d+(?:[.,]\d+)*|(?<!\p{Script=Latin})(?:[B-HJ-Z]|[A-Z]\d{1,3})(?!\p{Script=Latin})/gu

const FACTS_READ = 6000
const OPENING_READ = 400
const OPENING_CHARS = 160
const LEAST_HIDDEN = 40

export function extractDocumentFacts(text: string, limit = 8): string[] {
  const found = FACT_PATTERNS.flatMap((pattern) =>
    Array.from(text.matchAll(pattern), ({ 0: match, index }) => ({ value: collapseBlanks(match), index })),
  ).filter(({ value }) => value.length >= 2 && !NEVER_FACTS.includes(value))
  found.sort((a, b) => b.index - a.index)

  const kept: string[] = []
  for (const { value } of found) {
    if (kept.includes(value)) continue
    // The longer form of a name says more.
    const shorter = kept.findIndex((fact) => value.includes(fact))
    if (shorter >= 0) kept[shorter] = value
    else if (!kept.some((fact) => fact.includes(value))) kept.push(value)
    if (kept.length >= limit) break
  }
  return kept
}

export function analyzeDocumentContext(document: string, windowChars: number): DocumentContext {
  const text = document.replaceAll('\r\n', '\n')
  const hidden = text.length - windowChars
  return {
    opening: hidden > LEAST_HIDDEN ? openingOf(text.slice(0, Math.min(hidden, OPENING_READ))) : '',
    facts: extractDocumentFacts(text.slice(-FACTS_READ)),
  }
}

function openingOf(text: string): string {
  const opening = splitKeepingTail(text).slice(0, 2).join(' ')
  if (opening.length <= OPENING_CHARS) return opening
  return `${cutText(opening, OPENING_CHARS).replace(/\s\S*$/, '')}…`
}

/** What a suggestion states although the user never wrote it. */
export function findUnsupportedFacts(candidate: string, source: string): string[] {
  const known = factKey(source)
  const unsupported = extractDocumentFacts(candidate, 12).filter((fact) => {
    if (/[:：]/.test(fact)) return false
    const key = factKey(fact.replace(OPENING_QUOTE, '').replace(CLOSING_QUOTE, ''))
    return key !== '' && !known.includes(key)
  })
  for (const [value] of candidate.matchAll(NUMBER_OR_CODE)) {
    if (!known.includes(value.toLowerCase()) && !unsupported.some((fact) => fact.includes(value))) {
      unsupported.push(value)
    }
  }
  return unsupported
}

/** Blanks and brackets make no other fact. */
function factKey(text: string): string {
  return text.replace(/[\s()（）]/g, '').toLowerCase()
}
