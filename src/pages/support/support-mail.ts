import { cutText } from '../../shared/cut-text.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'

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

/** Windows hands long links on cut. */
const MAX_MAILTO_BODY_CHARS = 1500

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

/** A link that opens the draft in the user's mail program. Whoever reads the mail gets English labels. */
export function buildSupportMailto(draft: SupportDraft, diagnostics: SupportDiagnostics): string {
  const details = draft.details.trim()
  const shortened = details.length > MAX_MAILTO_BODY_CHARS ? `${cutText(details, MAX_MAILTO_BODY_CHARS)}…` : details
  const body = [
    shortened,
    '',
    '---',
    `Category: ${draft.category}`,
    `Diagnostics: ${formatSupportDiagnostics(diagnostics)}`,
  ].join('\n')
  const subject = `[Vyra Zared][${draft.category}] ${draft.subject.trim()}`
  return `mailto:${SERVICE_ADDRESSES.supportEmail}?subject=${encode(subject)}&body=${encode(body)}`
}

function encode(text: string): string {
  return encodeURIComponent(text.toWellFormed())
}
