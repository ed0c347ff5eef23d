import type {
  AudioDeviceInfo,
  AudioTestAnswer,
  ComponentSource,
  ModelDownloadProgress,
  RuntimeComponent,
  RuntimeComponentStatus,
  RuntimeProgressEvent,
  STTConnectionTestRequest,
  STTConnectionTestResult,
  STTProviderConfig,
  STTProviderMeta,
  STTStatus,
  WhisperModelInfo,
} from '../../speech/types.ts'
import { request, toMainWindow, withoutPage } from '../channel.ts'

export const speechChannels = {
  AUDIO: {
    'audio:getDevices': request<void, AudioDeviceInfo[]>(),
    /** One came or went since they were last asked for. */
    'audio:deviceChanged': toMainWindow<AudioDeviceInfo[]>(),
    /** None stands for the system's default microphone. */
    'audio:getSelectedDevice': request<void, string | null | undefined>(),
    'audio:setSelectedDevice': request<{ deviceId: string | null }>(),
    /** The answer only says that the test runs; its levels come as `audio:testLevel`. */
    'audio:testDevice': request<{ deviceId?: string; durationMs?: number } | undefined, AudioTestAnswer>(),
    'audio:stopTest': request(),
    'audio:testLevel': toMainWindow<{ level: number; done: boolean; hasFailed?: boolean }>(),
  },
  RUNTIME: {
    'runtime:getStatus': request<void, (RuntimeComponentStatus & { source: ComponentSource })[]>(),
    /** Installs afresh unless `force` is false. */
    'runtime:ensure': request<
      { component: RuntimeComponent; force?: boolean },
      { component: RuntimeComponent; binaryPath: string }
    >(),
    'runtime:progress': toMainWindow<RuntimeProgressEvent>(),
  },
  STT: {
    'stt:getStatus': withoutPage(request<void, STTStatus>()),
    'stt:getModels': request<void, WhisperModelInfo[]>(),
    'stt:getActiveModel': request<void, string>(),
    /** Whether words are heard while the chosen model isn't there. */
    'stt:hearsWithoutModel': request<void, boolean>(),
    'stt:setModel': request<{ modelId: string }>(),
    'stt:downloadModel': request<{ modelId: string }>(),
    'stt:cancelDownload': request(),
    'stt:getLanguage': withoutPage(request<void, string>()),
    'stt:setLanguage': request<{ language: string }>(),
    'stt:getProviders': request<void, STTProviderMeta[]>(),
    'stt:getActiveProvider': request<void, string>(),
    'stt:setProvider': request<{ provider: string }>(),
    'stt:getProviderConfig': request<{ provider: string }, STTProviderConfig>(),
    'stt:setProviderConfig': request<{ provider: string; config: Partial<STTProviderConfig> }>(),
    'stt:testConnection': request<STTConnectionTestRequest, STTConnectionTestResult>(),
    'stt:statusChanged': withoutPage(toMainWindow<{ status: STTStatus }>()),
    'stt:downloadProgress': toMainWindow<ModelDownloadProgress>(),
  },
} as const
