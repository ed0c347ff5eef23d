import type { ZaredActionHistoryEntry, ZaredActionPlan, ZaredActionPreset } from '../../actions/voice-actions.ts'
import type { DictationMode, StoppedRecording, ZaredErrorEvent, ZaredStateSnapshot } from '../../dictation/session.ts'
import type {
  DictationTemplate,
  DictationTemplateDraft,
  TemplateFieldCompleted,
  TemplateSessionCompleted,
  TemplateSessionState,
} from '../../dictation/templates.ts'
import { broadcast, request } from '../channel.ts'

export const dictationChannels = {
  ZARED: {
    'zared:startRecording': request<{ sessionId?: string } | undefined, { sessionId: string }>(),
    'zared:stopRecording': request<{ sessionId?: string } | undefined, StoppedRecording>(),
    'zared:cancelRecording': request<unknown>({ alsoFromPopup: true }),
    'zared:getState': request<void, ZaredStateSnapshot>(),
    'zared:setMode': request<unknown>(),
    'zared:getMode': request<void, DictationMode>(),
    'zared:error': broadcast<ZaredErrorEvent, 'main'>('main'),
    'zared:audioLevel': broadcast<{ level: number }, 'popup'>('popup'),
  },
  ZARED_COMMAND: {
    'zaredCommand:getAll': request<unknown, unknown>(),
    'zaredCommand:setKeywords': request<unknown, unknown>(),
    'zaredCommand:setEnabled': request<unknown, unknown>(),
    'zaredCommand:isEnabled': request<unknown, unknown>(),
  },
  CONTEXT: {
    'context:capture': request<unknown, unknown>(),
    'context:setEnabled': request<unknown, unknown>(),
    'context:isEnabled': request<unknown, unknown>(),
  },
  CHAIN: {
    'chain:getAll': request<unknown, unknown>(),
    'chain:create': request<unknown, unknown>(),
    'chain:update': request<unknown, unknown>(),
    'chain:delete': request<unknown, unknown>(),
    'chain:execute': request<unknown, unknown>(),
    'chain:progress': broadcast<unknown>('main'),
  },
  DICTATION_TEMPLATE: {
    'dictationTemplate:getAll': request<void, DictationTemplate[]>(),
    'dictationTemplate:create': request<DictationTemplateDraft, DictationTemplate>(),
    'dictationTemplate:update': request<{ id: string } & Partial<DictationTemplateDraft>, DictationTemplate>(),
    'dictationTemplate:delete': request<{ id: string }>(),
    'dictationTemplate:startSession': request<{ templateId: string }>(),
    'dictationTemplate:cancelSession': request(),
    'dictationTemplate:getSessionState': request<void, TemplateSessionState | null>(),
    'dictationTemplate:setFieldValue': request<{ fieldId: string; value: string }>(),
    'dictationTemplate:sessionStateChanged': broadcast<TemplateSessionState | null, 'main'>('main'),
    'dictationTemplate:fieldCompleted': broadcast<TemplateFieldCompleted, 'main'>('main'),
    'dictationTemplate:sessionCompleted': broadcast<TemplateSessionCompleted, 'main'>('main'),
  },
  ZARED_ACTION: {
    'zaredAction:execute': request<{ text: string }>(),
    'zaredAction:getPresets': request<void, ZaredActionPreset[]>(),
    'zaredAction:getHistory': request<void, ZaredActionHistoryEntry[]>(),
    'zaredAction:clearHistory': request(),
    'zaredAction:setEnabled': request<{ enabled: boolean }>(),
    'zaredAction:isEnabled': request<void, boolean>(),
    'zaredAction:actionPlanned': broadcast<{ plan: ZaredActionPlan; userText: string }, 'main'>('main'),
    'zaredAction:actionExecuted': broadcast<{ plan: ZaredActionPlan; success: true }, 'main'>('main'),
    'zaredAction:actionError': broadcast<{ message: string; userText: string }, 'main'>('main'),
  },
  INSTRUCTION: {
    'instruction:getAll': request<unknown, unknown>(),
    'instruction:getById': request<unknown, unknown>(),
    'instruction:create': request<unknown, unknown>(),
    'instruction:update': request<unknown, unknown>(),
    'instruction:delete': request<unknown, unknown>(),
    'instruction:reorder': request<unknown, unknown>(),
  },
  ZARED_PARTIAL: {
    'zared:partialTranscript': broadcast<{ text: string }, 'popup'>('popup'),
  },
} as const
