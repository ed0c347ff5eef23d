import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { redactPII } from '../language/redaction.ts'
import { collectDiagnostics } from './diagnostics.ts'
import { answerSupportQuestion } from './support-answers.ts'
import { buildSupportTicket } from './support-ticket.ts'

export function registerSupportHandlers(): void {
  const failure = { code: ErrorCode.UnknownError }
  handle('support:getDiagnostics', collectDiagnostics, failure)
  handle('support:queryAI', (request) => answerSupportQuestion(request?.question ?? request?.query ?? ''), failure)
  handle(
    'support:createTicket',
    (request) => buildSupportTicket(request ?? {}, Date.now(), (text) => redactPII(text, 'mask').redactedText),
    failure,
  )
}
