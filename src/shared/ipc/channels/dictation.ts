import type { DictationMode, StoppedRecording, ZaredErrorEvent, ZaredStateSnapshot } from '../../dictation/session.ts'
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
    'dictationTemplate:getAll': request<unknown, unknown>(),
    'dictationTemplate:create': request<unknown, unknown>(),
    'dictationTemplate:update': request<unknown, unknown>(),
    'dictationTemplate:delete': request<unknown, unknown>(),
    'dictationTemplate:startSession': request<unknown, unknown>(),
    'dictationTemplate:cancelSession': request<unknown, unknown>(),
    'dictationTemplate:getSessionState': request<unknown, unknown>(),
    'dictationTemplate:setFieldValue': request<unknown, unknown>(),
    'dictationTemplate:sessionStateChanged': broadcast<unknown>('main'),
    'dictationTemplate:fieldCompleted': broadcast<unknown>('main'),
    'dictationTemplate:sessionCompleted': broadcast<unknown>('main'),
  },
  ZARED_ACTION: {
    'zaredAction:execute': request<unknown, unknown>(),
    'zaredAction:getPresets': request<unknown, unknown>(),
    'zaredAction:getHistory': request<unknown, unknown>(),
    'zaredAction:clearHistory': request<unknown, unknown>(),
    'zaredAction:setEnabled': request<unknown, unknown>(),
    'zaredAction:isEnabled': request<unknown, unknown>(),
    'zaredAction:actionPlanned': broadcast<unknown>('main'),
    'zaredAction:actionExecuted': broadcast<unknown>('main'),
    'zaredAction:actionError': broadcast<unknown>('main'),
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
