import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { loggedBy } from '../system/logged-failures.ts'
import { getLogger } from '../system/logger.ts'
import { getDictationTemplateService } from './dictation-template-service.ts'

const logged = loggedBy(getLogger('template-handlers'))

export function registerTemplateHandlers(): void {
  const templates = getDictationTemplateService
  handle('dictationTemplate:getAll', () => templates().getAll())
  handle('dictationTemplate:create', (draft) => logged('Template create failed:', () => templates().create(draft)), {
    code: ErrorCode.TemplateInvalidFormat,
  })
  handle('dictationTemplate:update', (changes) => templates().update(changes), {
    code: ErrorCode.TemplateNotFound,
  })
  handle('dictationTemplate:delete', ({ id }) => templates().delete(id), { code: ErrorCode.TemplateNotFound })
  handle(
    'dictationTemplate:startSession',
    ({ templateId }) => logged('Template session start failed:', () => templates().startSession(templateId)),
    { code: ErrorCode.TemplateSessionAlreadyActive },
  )
  handle('dictationTemplate:cancelSession', () => templates().cancelSession(), {
    code: ErrorCode.TemplateSessionNotActive,
  })
  handle('dictationTemplate:getSessionState', () => templates().getSessionState())
  handle('dictationTemplate:setFieldValue', ({ fieldId, value }) => templates().setFieldValue(fieldId, value), {
    code: ErrorCode.TemplateFieldRecordingFailed,
  })
}
