import { createDefaultBindingMap, type KeyBindingMap } from '../keys/actions.ts'
import { SERVICE_ADDRESSES } from './service-addresses.ts'

type SttProviderId = 'local' | 'vyra-cloud' | 'openai' | 'groq' | 'deepgram' | 'assemblyai' | 'google' | 'custom'

interface SttProviderConfig {
  modelId: string
  apiKey?: string
  baseUrl?: string
}

/** Every setting with the type of its value. `null` stands for "not chosen". */
export interface ConfigValues {
  // General and windows
  /** "auto" follows the operating system. */
  theme: string
  language: string
  closeToTray: boolean
  autoLaunch: boolean
  soundEnabled: boolean
  onboardingCompleted: boolean
  captionOverlayPosition: { x: number; y: number } | null
  /** The main window as it was left. */
  mainWindowSize: { width: number; height: number; isMaximized: boolean } | null
  /** Read and written only through `loadKeyBindings` and `saveKeyBindings`. */
  keyBindings: KeyBindingMap
  hotkeyEnabled: boolean

  // Audio and speech recognition
  selectedDeviceId: string | null
  sttProvider: SttProviderId
  /** A stored map may lack a provider; readers fall back themselves. */
  sttProviderConfigs: Partial<Record<SttProviderId, SttProviderConfig>>
  sttFallbackToLocal: boolean
  sttModelId: string
  sttLanguage: string
  captionSttModelId: string | null
  diarizationEnabled: boolean
  ttsSpeed: number

  // Language models
  llmBackend: 'local' | 'online'
  llmModelId: string
  ollamaServerUrl: string
  onlineApiUrl: string
  appUsageMode: 'local' | 'online' | null
  authToken: string | null
  userEmail: string | null
  conversationBackend: 'local' | 'realtime'
  defaultLLMAction: 'none' | 'refine' | 'translate' | 'summarize' | 'grammar' | 'custom'
  targetLanguage: string

  // Dictation
  insertMethod: 'clipboard' | 'keyboard'
  autoInsert: boolean
  screenContextEnabled: boolean
  /** An earlier home of the custom instructions, moved once into the account's list. */
  customInstructions: unknown[]
  /** Ids in order, separated by commas. */
  activeInstructionId: string
  llmChains: unknown[]
  activeChainId: string | null
  zaredCommandRules: unknown[]
  zaredCommandsEnabled: boolean

  // Screen OCR, captions, cloud account, updates
  screenOcrLanguage: string
  captionAudioSource: 'mic' | 'system' | 'both'
  captionRefineEnabled: boolean
  /** These two have no effect: the backend is set in `service-addresses.ts`. */
  supabaseUrl: string
  supabaseAnonKey: string
  cloudSyncLastAt: number | null
  deviceInstallationId: string | null
  cloudSyncAudio: boolean
  updateChannel: string
  updateDeviceId: string
  skippedUpdateVersion: string | null

  // Input observation, suggestions, typo correction
  inputTelemetryEnabled: boolean
  inputTelemetryPaused: boolean
  inputLearnTypedText: boolean
  inputExcludedApps: string[]
  suggestionEnabled: boolean
  /** `null` takes `llmModelId`. */
  suggestionModelId: string | null
  suggestionTriggerDelayMs: number
  suggestionMinPrefixChars: number
  suggestionMaxRequestsPerMinute: number
  suggestionDailyBudget: number
  suggestionOverlayInteractive: boolean
  suggestionRequestTimeoutMs: number
  suggestionTuningRevision: number
  /** Which changes of other settings this document has had. */
  settingsRevision: number
  typoAutoCorrectEnabled: boolean
  typoAutoCorrectUseModel: boolean
  typoIgnoredWords: string[]
}

export type ConfigKey = keyof ConfigValues
/** A known key has its own type; any other text is a key of somebody's own, of unknown type. */
export type ConfigValue<Key extends string> = Key extends ConfigKey ? ConfigValues[Key] : unknown

export interface ConfigChangedEvent {
  key: string
  value: unknown
  previousValue: unknown
}

const { speechProviders } = SERVICE_ADDRESSES

export const CONFIG_DEFAULTS: Readonly<ConfigValues> = {
  theme: 'auto',
  language: 'ko',
  closeToTray: true,
  autoLaunch: false,
  soundEnabled: true,
  onboardingCompleted: false,
  captionOverlayPosition: null,
  mainWindowSize: null,
  keyBindings: createDefaultBindingMap(),
  hotkeyEnabled: true,

  selectedDeviceId: null,
  sttProvider: 'local',
  sttProviderConfigs: {
    local: { modelId: 'large-v3-turbo' },
    'vyra-cloud': { modelId: 'default', apiKey: '', baseUrl: 'http://127.0.0.1:5000' },
    openai: { modelId: 'whisper-1', apiKey: '', baseUrl: `${speechProviders.openai}/v1` },
    groq: { modelId: 'whisper-large-v3-turbo', apiKey: '', baseUrl: `${speechProviders.groq}/openai/v1` },
    deepgram: { modelId: 'nova-3', apiKey: '', baseUrl: speechProviders.deepgram },
    assemblyai: { modelId: 'universal-3-5-pro', apiKey: '', baseUrl: `${speechProviders.assemblyai}/v2` },
    google: { modelId: 'gemini-flash-latest', apiKey: '', baseUrl: `${speechProviders.google}/v1beta` },
    custom: { modelId: 'whisper-1', apiKey: '', baseUrl: 'http://127.0.0.1:8000/v1' },
  },
  sttFallbackToLocal: true,
  sttModelId: 'large-v3-turbo',
  sttLanguage: 'auto',
  captionSttModelId: null,
  diarizationEnabled: false,
  ttsSpeed: 1,

  llmBackend: 'local',
  llmModelId: 'gemma4:e4b',
  ollamaServerUrl: 'http://127.0.0.1:11434',
  onlineApiUrl: '',
  appUsageMode: null,
  authToken: null,
  userEmail: null,
  conversationBackend: 'local',
  defaultLLMAction: 'refine',
  targetLanguage: 'English',

  insertMethod: 'clipboard',
  autoInsert: true,
  screenContextEnabled: false,
  customInstructions: [],
  activeInstructionId: '',
  llmChains: [],
  activeChainId: null,
  zaredCommandRules: [],
  zaredCommandsEnabled: false,

  screenOcrLanguage: 'auto',
  captionAudioSource: 'mic',
  captionRefineEnabled: true,
  supabaseUrl: '',
  supabaseAnonKey: '',
  cloudSyncLastAt: null,
  deviceInstallationId: null,
  cloudSyncAudio: true,
  updateChannel: 'latest',
  updateDeviceId: '',
  skippedUpdateVersion: null,

  inputTelemetryEnabled: false,
  inputTelemetryPaused: false,
  inputLearnTypedText: false,
  inputExcludedApps: [],
  suggestionEnabled: false,
  suggestionModelId: null,
  suggestionTriggerDelayMs: 600,
  suggestionMinPrefixChars: 8,
  suggestionMaxRequestsPerMinute: 20,
  suggestionDailyBudget: 500,
  suggestionOverlayInteractive: true,
  suggestionRequestTimeoutMs: 8000,
  suggestionTuningRevision: 5,
  settingsRevision: 0,
  typoAutoCorrectEnabled: true,
  typoAutoCorrectUseModel: true,
  typoIgnoredWords: [],
}
