/**
 * Stands in for services that are being built: each export goes as soon as its own module is there.
 * They do nothing, so that the program starts in the meantime.
 */
import { EventEmitter } from 'node:events'

const nothing = () => {}
const nothingLater = async () => {}

export const registerAudioHandlers = nothing
export const registerZaredHandlers = nothing
export const registerSTTHandlers = nothing
export const registerLLMHandlers = nothing
export const registerHistoryHandlers = nothing
export const registerUnifiedSearchHandlers = nothing
export const registerDictionaryHandlers = nothing
export const registerInstructionHandlers = nothing
export const registerMemoHandlers = nothing
export const registerZaredCommandHandlers = nothing
export const registerContextHandlers = nothing
export const registerChainHandlers = nothing
export const registerTemplateHandlers = nothing
export const registerZaredActionHandlers = nothing

export const disposeAudioHandlers = nothingLater
export const disposeLocalLLMService = nothingLater
export const startLocalLLMAvailability = nothingLater

export const getSTTManager = () => ({
  warmUpLocal: async () => false,
  getStatus: () => ({ activeProvider: '', activeModel: null as string | null }),
  getActiveProvider: () => 'local',
})

export const getCustomInstructionService = () => ({ initialize: nothing })
export const getZaredCommandService = () => ({ initialize: nothing, initDefaultKeywords: nothing })
type SoundName = 'recording-start' | 'recording-stop' | 'cancel' | 'error'
export const getSoundEffectService = () => ({ initialize: nothing, play: (_name: SoundName) => {} })

export const getTextInsertService = () => ({
  warmUp: nothingLater,
  replaceBeforeCaret: async (_deleteCount: number, _text: string, _method: string, _options: object) => ({
    success: false,
  }),
})
export const getLastNativeInputTick = (): number | null => null
export const getForegroundWindowInfo = (): { hwnd: number } | null => null
export const getLocalLLMService = () => ({
  async *streamGenerate(_prompt: string, _options: object): AsyncGenerator<string> {},
})

class PendingZaredMode extends EventEmitter {
  connectKeyBindings = nothing
  requestEscape = () => false
  dispose = nothing
}
const zaredMode = new PendingZaredMode()
export const getZaredModeService = () => zaredMode
