/** Where in a dictation a keyword must stand. */
type ZaredCommandMatchMode = 'prefix' | 'suffix' | 'contains'

export interface ZaredCommandKeyword {
  keyword: string
  matchMode: ZaredCommandMatchMode
}

export interface ZaredCommandRule {
  id: string
  /** The instruction that the keywords select. */
  instructionId: string
  /** Tried in this order. */
  keywords: ZaredCommandKeyword[]
  enabled: boolean
  /** Lower numbers are tried first. */
  priority: number
}

interface KeywordMatchResult {
  matched: boolean
  /** What was dictated besides the keyword. */
  cleanedText: string
}

interface ZaredCommandRuleMatch {
  rule: ZaredCommandRule
  keyword: string
  cleanedText: string
}

/** By instruction, in order of priority. They are commands, never bare nouns, which occur in any dictation. */
const DEFAULT_ZARED_COMMAND_KEYWORDS: Readonly<Record<string, readonly string[]>> = {
  'builtin-translate': [
    '영어로 번역해 주세요',
    '영어로 번역해주세요',
    '영어로 번역해 줘',
    '영어로 번역해줘',
    '번역해 주세요',
    '번역해주세요',
    '번역해 줘',
    '번역해줘',
    'translate this',
  ],
  'builtin-summarize': ['요약해 주세요', '요약해주세요', '요약해 줘', '요약해줘', 'summarize this'],
  'builtin-formal': ['다듬어 주세요', '다듬어주세요', '다듬어 줘', '다듬어줘', 'polish this'],
  'builtin-explain-code': ['설명해 주세요', '설명해주세요', '설명해 줘', '설명해줘', 'explain this'],
  'builtin-clean-speech': ['정리해 주세요', '정리해주세요', '정리해 줘', '정리해줘', 'clean this up'],
}

/** What earlier versions stored as their defaults. */
const LEGACY_DEFAULT_KEYWORDS: Readonly<Record<string, readonly string[]>> = {
  'builtin-translate': ['번역해줘', '번역', '영어로', 'translate'],
  'builtin-summarize': ['요약해줘', '요약', 'summarize'],
  'builtin-formal': ['다듬어줘', '다듬기', 'polish'],
  'builtin-explain-code': ['설명해줘', '설명', 'explain'],
}

const WORD_BOUNDARY = /^[\s,.!?;:'"()[\]{}\-/…~]$/
const LEADING_SEPARATORS = /^[\s,.!?;:\-/…~–—]+/
/** Marks that end a sentence stay with it. */
const TRAILING_SEPARATOR = /[\s,;:\-/…~–—]/
const HAS_CONTENT = /[\p{L}\p{N}]/u

/** A keyword without any other words is no command: there would be nothing to work on. */
export function matchKeyword(text: string, keyword: string, mode: ZaredCommandMatchMode): KeywordMatchResult {
  const trimmed = text.trim()
  const rest = withoutKeyword(trimmed, keyword, mode)
  return rest !== undefined && HAS_CONTENT.test(rest)
    ? { matched: true, cleanedText: rest }
    : { matched: false, cleanedText: trimmed }
}

export function findRuleMatch(text: string, rules: readonly ZaredCommandRule[]): ZaredCommandRuleMatch | undefined {
  const tried = rules.filter(({ enabled }) => enabled).sort((one, other) => one.priority - other.priority)
  for (const rule of tried) {
    for (const { keyword, matchMode } of rule.keywords) {
      const { matched, cleanedText } = matchKeyword(text, keyword, matchMode)
      if (matched) return { rule, keyword, cleanedText }
    }
  }
  return undefined
}

export function prefixKeywords(words: readonly string[]): ZaredCommandKeyword[] {
  return words.map((keyword) => ({ keyword, matchMode: 'prefix' }))
}

export function buildDefaultRules(createId: () => string): ZaredCommandRule[] {
  return Object.entries(DEFAULT_ZARED_COMMAND_KEYWORDS).map(([instructionId, words], priority) => ({
    id: createId(),
    instructionId,
    keywords: prefixKeywords(words),
    enabled: true,
    priority,
  }))
}

function isUntouchedLegacyDefault({ instructionId, keywords }: ZaredCommandRule): boolean {
  const legacy = Object.hasOwn(LEGACY_DEFAULT_KEYWORDS, instructionId) && LEGACY_DEFAULT_KEYWORDS[instructionId]
  if (!legacy || keywords.length !== legacy.length) return false
  return keywords.every(({ keyword, matchMode }, index) => keyword === legacy[index] && matchMode === 'prefix')
}

/** Gives defaults that the user never changed the wording of the current ones. */
export function migrateLegacyDefaultRules(rules: readonly ZaredCommandRule[]): {
  rules: ZaredCommandRule[]
  migrated: number
} {
  return {
    rules: rules.map((rule) =>
      isUntouchedLegacyDefault(rule)
        ? { ...rule, keywords: prefixKeywords(DEFAULT_ZARED_COMMAND_KEYWORDS[rule.instructionId] ?? []) }
        : rule,
    ),
    migrated: rules.filter(isUntouchedLegacyDefault).length,
  }
}

function withoutKeyword(text: string, keyword: string, mode: ZaredCommandMatchMode): string | undefined {
  // "İ" alone grows when lower-cased; positions in the two texts must agree.
  const lower = text.replaceAll('İ', 'i').toLowerCase()
  const wanted = keyword.toLowerCase()
  if (keyword === '' || wanted.length !== keyword.length) return undefined
  const isBoundary = (character: string) => character === '' || WORD_BOUNDARY.test(character)

  if (mode === 'prefix') {
    if (!lower.startsWith(wanted) || !isBoundary(text.charAt(keyword.length))) return undefined
    return text.slice(keyword.length).replace(LEADING_SEPARATORS, '')
  }
  if (mode === 'suffix') {
    let end = text.length - keyword.length
    if (!lower.endsWith(wanted) || !isBoundary(text.charAt(end - 1))) return undefined
    while (TRAILING_SEPARATOR.test(text.charAt(end - 1))) end--
    return text.slice(0, end)
  }
  const at = mode === 'contains' ? lower.indexOf(wanted) : -1
  if (at === -1) return undefined
  return (text.slice(0, at) + text.slice(at + keyword.length)).replace(/\s{2,}/g, ' ').trim()
}
