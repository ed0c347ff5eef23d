import type { Reason } from '../errors.ts'
export interface AudioDeviceInfo {
  deviceId: string
  label: string
  isDefault: boolean
}

export interface AudioTestAnswer {
  averageLevel: number
  peakLevel: number
  hasAudio: boolean
}

export interface TranscriptionSegment {
  text: string
  /** Seconds from the start of the audio. */
  start: number
  end: number
  /** 0 to 1. */
  confidence: number
}

export interface TranscriptionResult {
  text: string
  segments: TranscriptionSegment[]
  language: string
  /** Length of the audio in seconds. */
  duration: number
  /** Milliseconds from the call to the parsed answer. */
  processingTime: number
}

export interface STTTranscribeOptions {
  /** A language code, or "auto" to detect it; the setting `sttLanguage` when absent. */
  language?: string
  /** Words that are likely to occur, as a hint. */
  initialPrompt?: string
  vadFilter?: boolean
  /** A quick preview of a recording that still runs. */
  partial?: boolean
  /** For a recording that nobody waits for: takes longer and loses less. Only the local engine knows it. */
  listensLonger?: boolean
  /** A model to use in place of the primary one. */
  modelId?: string
  /** Fail at once instead of loading from or installing over the network. */
  requireInstalled?: boolean
}

export interface STTStatus {
  engineState: 'not-installed' | 'loading' | 'ready' | 'processing' | 'error'
  activeModel: string | null
  engineVersion: string | null
  gpuAccelerated: boolean
  /** The provider id; only the manager fills it in. */
  activeProvider?: string
}

export interface WhisperModelInfo {
  id: string
  name: string
  sizeBytes: number
  downloaded: boolean
  languages: string[]
  /** 1 to 5. */
  accuracy: number
  /** 1 to 5. */
  speed: number
}

export interface ModelDownloadProgress {
  modelId: string
  percent: number
  downloadedBytes: number
  totalBytes: number
  bytesPerSecond: number
}

export interface STTProviderConfig {
  apiKey: string
  baseUrl: string
  modelId: string
  temperature: number
}

export interface STTProviderMeta {
  id: string
  name: string
  description: string
  badge: string
  requiresApiKey: boolean
  defaultModel: string
  defaultBaseUrl?: string
  models: string[]
  /** What the service has given up. Who still has one of these gets the default. */
  retiredModels?: readonly string[]
  isCloud: boolean
}

export interface STTConnectionTestRequest extends Partial<Omit<STTProviderConfig, 'temperature'>> {
  provider: string
}

export interface STTConnectionTestResult {
  success: boolean
  latencyMs: number
  /** In Korean. */
  message: string
  /** Why it failed, in the words of whoever refused; absent when nothing was asked. */
  reason?: Reason
}

/** Programs that come with the installer; a copy that lacks them downloads them where there is a release feed. */
export const RUNTIME_COMPONENTS = ['sidecar', 'ffmpeg'] as const
export type RuntimeComponent = (typeof RUNTIME_COMPONENTS)[number]

export interface RuntimeComponentStatus {
  component: RuntimeComponent
  installed: boolean
  /** Where the program is, or would be. */
  path: string
  sizeBytes: number
}

/** "program": it came with the program, and there is nothing to install. "nowhere": it can't be had. */
export type ComponentSource = 'program' | 'feed' | 'nowhere'

export interface RuntimeProgressEvent {
  component: RuntimeComponent
  phase: 'index' | 'downloading' | 'extracting' | 'done'
  /** 0 to 100. */
  percent: number
  downloadedBytes: number
  totalBytes: number
  bytesPerSecond: number
}
