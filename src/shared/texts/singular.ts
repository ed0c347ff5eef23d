/** The catalogues have no plural forms, and English ones read wrongly for one thing: "1 notes". */
export function withSingular(text: string): string {
  return text.replace(
    /(?<![\d.,:/])1 ((?:[a-z]+ )??[a-z]{3,}?)(ies|s)\b/g,
    (_, stem: string, end) => `1 ${stem}${end === 's' ? '' : 'y'}`,
  )
}
