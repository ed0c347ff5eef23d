import type { ZaredActionHistoryEntry, ZaredActionPlan, ZaredActionPreset } from '../../actions/voice-actions.ts'
import type { ChainProgress, ChainResult, LlmChain, LlmChainStep } from '../../dictation/chains.ts'
import type { ScreenContextCapture } from '../../dictation/screen-context.ts'
import type { DictationMode, StoppedRecording, ZaredErrorEvent, ZaredStateSnapshot } from '../../dictation/session.ts'
import type {
  DictationTemplate,
  DictationTemplateDraft,
  TemplateFieldCompleted,
  TemplateSessionCompleted,
  TemplateSessionState,
} from '../../dictation/templates.ts'
import type { ZaredCommandKeyword, ZaredCommandRule } from '../../dictation/zared-command-policy.ts'
import type { CustomInstruction, InstructionDraft } from '../../instructions/instruction-policy.ts'
import { bridged, request, toMainWindow, toPopup, withoutPage } from '../channel.ts'

/** The changed fields stand beside the id, or all in `data`. */
type InstructionUpdate = { id: string } & (Partial<InstructionDraft> | { data: Partial<InstructionDraft> })

export const dictationChannels = {
  ZARED: {
    'zared:startRecording': withoutPage(request<{ sessionId?: string } | undefined, { sessionId: string }>()),
    'zared:stopRecording': withoutPage(request<{ sessionId?: string } | undefined, StoppedRecording>()),
    'zared:cancelRecording': bridged({ alsoFromPopup: true }, request<unknown>()),
    'zared:getState': withoutPage(request<void, ZaredStateSnapshot>()),
    'zared:setMode': withoutPage(request<unknown>()),
    'zared:getMode': withoutPage(request<void, DictationMode>()),
    'zared:error': toMainWindow<ZaredErrorEvent>(),
    'zared:audioLevel': toPopup<{ level: number }>(),
  },
  ZARED_COMMAND: {
    'zaredCommand:getAll': request<void, ZaredCommandRule[]>(),
    'zaredCommand:setKeywords': withoutPage(request<{ instructionId: string; keywords: ZaredCommandKeyword[] }>()),
    'zaredCommand:setEnabled': request<{ enabled: boolean }>(),
    'zaredCommand:isEnabled': request<void, boolean>(),
  },
  CONTEXT: {
    'context:capture': withoutPage(
      bridged({ takesOnly: 'captureSelectedText' }, request<{ captureSelectedText?: boolean }, ScreenContextCapture>()),
    ),
    'context:setEnabled': request<{ enabled: boolean }>(),
    'context:isEnabled': withoutPage(request<void, boolean>()),
  },
  CHAIN: {
    'chain:getAll': withoutPage(request<void, LlmChain[]>()),
    'chain:create': withoutPage(request<{ name: string; steps: LlmChainStep[] }, LlmChain>()),
    'chain:update': withoutPage(request<{ id: string; name?: string; steps?: LlmChainStep[] }, LlmChain>()),
    'chain:delete': withoutPage(request<{ id: string }>()),
    'chain:execute': withoutPage(request<{ chainId: string; text: string }, ChainResult>()),
    'chain:progress': withoutPage(toMainWindow<ChainProgress>()),
  },
  DICTATION_TEMPLATE: {
    'dictationTemplate:getAll': request<void, DictationTemplate[]>(),
    'dictationTemplate:create': request<DictationTemplateDraft, DictationTemplate>(),
    'dictationTemplate:update': request<{ id: string } & Partial<DictationTemplateDraft>, DictationTemplate>(),
    'dictationTemplate:delete': request<{ id: string }>(),
    'dictationTemplate:startSession': request<{ templateId: string }>(),
    'dictationTemplate:cancelSession': request(),
    'dictationTemplate:getSessionState': request<void, TemplateSessionState | null>(),
    'dictationTemplate:setFieldValue': withoutPage(request<{ fieldId: string; value: string }>()),
    'dictationTemplate:sessionStateChanged': toMainWindow<TemplateSessionState | null>(),
    'dictationTemplate:fieldCompleted': withoutPage(toMainWindow<TemplateFieldCompleted>()),
    'dictationTemplate:sessionCompleted': toMainWindow<TemplateSessionCompleted>(),
  },
  ZARED_ACTION: {
    'zaredAction:execute': withoutPage(request<{ text: string }>()),
    'zaredAction:getPresets': withoutPage(request<void, ZaredActionPreset[]>()),
    'zaredAction:getHistory': withoutPage(request<void, ZaredActionHistoryEntry[]>()),
    'zaredAction:clearHistory': withoutPage(request()),
    'zaredAction:setEnabled': withoutPage(bridged({ takesOnly: 'enabled' }, request<{ enabled: boolean }>())),
    'zaredAction:isEnabled': withoutPage(request<void, boolean>()),
    'zaredAction:actionPlanned': withoutPage(toMainWindow<{ plan: ZaredActionPlan; userText: string }>()),
    'zaredAction:actionExecuted': withoutPage(toMainWindow<{ plan: ZaredActionPlan; success: true }>()),
    'zaredAction:actionError': withoutPage(toMainWindow<{ message: string; userText: string }>()),
  },
  INSTRUCTION: {
    'instruction:getAll': request<void, CustomInstruction[]>(),
    'instruction:getById': withoutPage(request<{ id: string }, CustomInstruction | null>()),
    'instruction:create': request<InstructionDraft, CustomInstruction>(),
    'instruction:update': request<InstructionUpdate, CustomInstruction | null>(),
    'instruction:delete': request<{ id: string }>(),
    'instruction:reorder': withoutPage(request<{ ids: string[] }>()),
  },
  ZARED_PARTIAL: {
    'zared:partialTranscript': toPopup<{ text: string }>(),
  },
} as const
