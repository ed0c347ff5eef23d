const KOREAN_RULE = /^- 한국어로 작성.*\n?/m

/** Our prompts are Korean, and models would answer in kind: whoever reads another language gets that. */
export function answeredIn(locale: string, prompt: string): string {
  if (!locale || locale === 'ko') return prompt
  const language = new Intl.DisplayNames('en', { type: 'language' }).of(locale)
  return `${prompt.replace(KOREAN_RULE, '')}\n\nWrite your whole answer in ${language}, headings and table headers included.`
}
