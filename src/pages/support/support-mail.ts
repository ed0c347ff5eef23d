import { cutText } from '../../shared/cut-text.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'

export const SUPPORT_EMAIL = SERVICE_ADDRESSES.supportEmail

export const SUPPORT_CATEGORIES = ['audio', 'gpu', 'general'] as const
type SupportCategory = (typeof SUPPORT_CATEGORIES)[number]

export interface SupportDraft {
  category: SupportCategory
  subject: string
  details: string
}

export interface SupportDiagnostics {
  appVersion: string | null
  platform: string | null
}

/** Windows opens no longer links; in one, a Korean character takes nine of them. */
const LONGEST_LINK = { win32: 2081, others: 8192 }
const LONGEST_CHARACTER = 9

export function isSupportCategory(value: unknown): value is SupportCategory {
  return SUPPORT_CATEGORIES.includes(value as SupportCategory)
}

/** The fields that the user still has to fill. */
export function missingSupportFields({ subject, details }: SupportDraft): ('subject' | 'details')[] {
  return [...(subject.trim() ? [] : (['subject'] as const)), ...(details.trim() ? [] : (['details'] as const))]
}

export function formatSupportDiagnostics({ appVersion, platform }: SupportDiagnostics): string {
  return `Vyra Zared ${appVersion?.trim() || 'unknown'} • ${platform?.trim() || 'unknown'}`
}

/**
 * A link that opens the draft in the user's mail program, with as much of the details as it can hold. Whoever
 * reads the mail gets English labels.
 */
export function buildSupportMailto(
  { category, subject, details }: SupportDraft,
  diagnostics: SupportDiagnostics,
  platform: string,
): { url: string; isWhole: boolean } {
  const longest = platform === 'win32' ? LONGEST_LINK.win32 : LONGEST_LINK.others
  const linkWith = (text: string) => {
    const body = [text, '', '---', `Category: ${category}`, `Diagnostics: ${formatSupportDiagnostics(diagnostics)}`]
    const title = `[Vyra Zared][${category}] ${subject.trim()}`
    return `mailto:${SUPPORT_EMAIL}?subject=${encode(title)}&body=${encode(body.join('\n'))}`
  }
  const whole = details.trim()
  let kept = whole
  let url = linkWith(whole)
  while (url.length > longest && kept) {
    const rest = kept.length - Math.ceil((url.length - longest) / LONGEST_CHARACTER)
    kept = cutText(kept, Math.max(0, Math.min(rest, longest)))
    url = linkWith(`${kept}…`)
  }
  return { url, isWhole: kept === whole }
}

function encode(text: string): string {
  return encodeURIComponent(text.toWellFormed())
}
