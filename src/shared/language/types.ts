/** What a language model may be asked to do with a text. */
export type LlmAction = 'refine' | 'translate' | 'summarize' | 'grammar' | 'expand' | 'custom'

export interface RoleMessage {
  role: string
  content: string
}

type LlmConnectionState = 'connected' | 'connecting' | 'disconnected'

export interface LlmServerStatus {
  /** "connecting" means that the server answers and is generating. */
  connectionState: LlmConnectionState
  serverUrl: string
  activeModel: string
  serverVersion: string | null
}

export type LlmServerStartResult = 'running' | 'starting' | 'not-installed' | 'failed'

export interface LlmModelInfo {
  id: string
  name: string
  sizeBytes: number
  parameterSize: string
  quantization: string
  modifiedAt: string
}

export interface LlmConnectionCheck {
  available: boolean
  version: string | null
  models: LlmModelInfo[]
}

export interface ModelPullProgress {
  modelId: string
  status: string
  digest: string | null
  total: number
  completed: number
  percent: number
}

export interface LlmProcessRequest {
  text: string
  action: LlmAction
  targetLanguage?: string
  /** An instruction template for the action "custom". */
  customPrompt?: string
}

export interface LlmProcessResult {
  originalText: string
  processedText: string
  action: LlmAction
  processingTimeMs: number
  tokenCount: number
}

type AppUsageMode = 'online' | 'local'

export interface PremiumLlmStatus {
  isAvailable: boolean
  mode: AppUsageMode
}

export interface OnlineCredentials {
  email: string
  password: string
}

/** The self-hosted server's reply to a sign-up or sign-in. */
export interface OnlineAuthReply {
  token: string
  email: string
}

export interface OnlineUser {
  email: string | null
  isAuthenticated: boolean
  mode: AppUsageMode | null
}
