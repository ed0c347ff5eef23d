type RedactionMode = 'mask' | 'tokenize'

/** Placeholder → the text that it stands for. */
type RedactionTokens = Record<string, string>

interface RedactionResult {
  originalText: string
  redactedText: string
  redactionCount: number
  matchedCategories: string[]
  tokens: RedactionTokens
}

interface RedactionRule {
  id: string
  name: string
  pattern: RegExp
  mask(match: string, ...groups: string[]): string
}

/** In this order: a card number also contains what looks like an account number. */
const DEFAULT_REDACTION_RULES: readonly RedactionRule[] = [
  {
    id: 'kr_rrn',
    name: '주민등록번호',
    pattern: /\b(\d{6})[- ]?([1-4]\d{6})\b/g,
    mask: (_match, birthDate) => `${birthDate}-*******`,
  },
  {
    id: 'credit_card',
    name: '신용카드번호',
    pattern: /\b(?:\d{4}[- ]?){3}\d{4}\b|\b\d{15,16}\b/g,
    mask: (match) => {
      const digits = match.replace(/[- ]/g, '')
      return `${digits.slice(0, 4)}-****-****-${digits.slice(-4)}`
    },
  },
  {
    id: 'phone_number',
    name: '전화번호',
    pattern: /\b(01[016789])[- ]?(\d{3,4})[- ]?(\d{4})\b/g,
    mask: (_match, prefix, _middle, last) => `${prefix}-****-${last}`,
  },
  {
    id: 'email',
    name: '이메일',
    // No name is longer; without an end the search would take minutes in a long text of dots.
    pattern: /\b([A-Za-z0-9_.+-]{1,64})@([A-Za-z0-9-]+\.[A-Za-z0-9.-]+)\b/g,
    mask: (_match, local = '', domain) =>
      `${local.length > 2 ? `${local.slice(0, 2)}***` : `${local.slice(0, 1)}*`}@${domain}`,
  },
  {
    id: 'us_ssn',
    name: 'SSN (미국 사회보장번호)',
    pattern: /\b(\d{3})[- ]?(\d{2})[- ]?(\d{4})\b/g,
    mask: (_match, _area, _group, serial) => `***-**-${serial}`,
  },
  {
    id: 'bank_account',
    name: '은행 계좌번호',
    pattern: /\b(\d{3,6})[- ](\d{2,6})[- ](\d{3,6})\b/g,
    mask: (_match, first, _middle, last) => `${first}-******-${last}`,
  },
]

/** "mask" hides personal data for good, "tokenize" puts placeholders that `rehydrateText` resolves. */
export function redactPII(
  text: string,
  mode: RedactionMode = 'mask',
  enabledRules?: readonly string[],
): RedactionResult {
  if (typeof text !== 'string' || text === '') {
    return { originalText: text ?? '', redactedText: text ?? '', redactionCount: 0, matchedCategories: [], tokens: {} }
  }
  const categories = new Set<string>()
  const run = beginRun(mode, [text], enabledRules, categories)
  const { text: redactedText, count } = applyRedactionRules(text, run)
  return {
    originalText: text,
    redactedText,
    redactionCount: count,
    matchedCategories: [...categories],
    tokens: Object.fromEntries(run.tokens),
  }
}

/** Tokenizes a whole chat with one numbering, so that one map restores any reply to it. */
export function redactPIIMessages<Message extends { content: string }>(
  messages: readonly Message[],
): { messages: Message[]; tokens: RedactionTokens; redactionCount: number } {
  const hasText = ({ content }: Message) => typeof content === 'string' && content !== ''
  const sources = messages.filter(hasText).map(({ content }) => content)
  const run = beginRun('tokenize', sources)
  let redactionCount = 0
  const redacted = messages.map((message) => {
    if (!hasText(message)) return { ...message }
    const { text, count } = applyRedactionRules(message.content, run)
    redactionCount += count
    return { ...message, content: text }
  })
  return { messages: redacted, tokens: Object.fromEntries(run.tokens), redactionCount }
}

export function rehydrateText(redactedText: string, tokens: RedactionTokens): string {
  return redactedText.replace(PLACEHOLDER, (placeholder) => tokens[placeholder] ?? placeholder)
}

const PLACEHOLDER = /\[REDACTED_[A-Z_]+_\d+\]/g

interface RedactionRun {
  mode: RedactionMode
  rules: readonly RedactionRule[]
  tokens: Map<string, string>
  lastNumber: number
  /** Placeholders that the user's own text already contains. */
  taken: Set<string>
  categories?: Set<string>
}

function beginRun(
  mode: RedactionMode,
  sources: string[],
  enabledRules?: readonly string[],
  categories?: Set<string>,
): RedactionRun {
  return {
    mode,
    rules: enabledRules
      ? DEFAULT_REDACTION_RULES.filter(({ id }) => enabledRules.includes(id))
      : DEFAULT_REDACTION_RULES,
    tokens: new Map(),
    lastNumber: 0,
    taken: new Set(mode === 'tokenize' ? sources.flatMap((text) => text.match(PLACEHOLDER) ?? []) : []),
    categories,
  }
}

function applyRedactionRules(source: string, run: RedactionRun): { text: string; count: number } {
  let text = source
  let count = 0
  for (const rule of run.rules) {
    const replace = (match: string, ...groups: string[]) => {
      count++
      run.categories?.add(rule.name)
      return run.mode === 'mask' ? rule.mask(match, ...groups) : takePlaceholder(rule, match, run)
    }
    text = text.replace(rule.pattern, replace)
  }
  return { text, count }
}

function takePlaceholder(rule: RedactionRule, match: string, run: RedactionRun): string {
  let placeholder: string
  do placeholder = `[REDACTED_${rule.id.toUpperCase()}_${++run.lastNumber}]`
  while (run.taken.has(placeholder))
  run.tokens.set(placeholder, match)
  return placeholder
}
