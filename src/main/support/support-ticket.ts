import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import type { SupportTicket, SupportTicketRequest } from '../../shared/support/support.ts'

const ONE_DAY_MS = 86_400_000

/** Puts a ticket together for the user to look at; it is neither stored nor sent. */
export function buildSupportTicket(
  request: SupportTicketRequest,
  now: number,
  mask: (text: string) => string,
): SupportTicket {
  const snapshot = request.diagnostics ?? request.diagnosticsSnapshot
  return {
    id: `tkt_${now}`,
    userId: 'user_local',
    customerEmail: request.customerEmail || request.userEmail || SERVICE_ADDRESSES.supportEmail,
    category: request.category || 'general',
    priority: request.priority || 'normal',
    status: 'open',
    subject: mask(request.subject || '고객 지원 문의'),
    description: mask(request.description || ''),
    ...(snapshot && {
      diagnostics: {
        ...snapshot,
        recentErrors: (snapshot.recentErrors ?? []).map((entry) => ({ ...entry, message: mask(entry.message) })),
      },
    }),
    slaDueAt: request.slaDueAt ?? now + ONE_DAY_MS,
    createdAt: now,
    updatedAt: now,
  }
}
