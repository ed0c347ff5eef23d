import { SERVICE_ADDRESSES } from '../settings/service-addresses.ts'
import type { STTProviderMeta } from './types.ts'

const { speechProviders } = SERVICE_ADDRESSES

/** Every speech-to-text provider, in the order in which the settings show them. */
export const STT_PROVIDERS_META: STTProviderMeta[] = [
  {
    id: 'local',
    name: 'Local Whisper',
    description: 'Local whisper.cpp inference on device',
    badge: 'Local · On-Device',
    requiresApiKey: false,
    defaultModel: 'large-v3-turbo',
    models: ['tiny', 'base', 'small', 'medium', 'large-v3', 'large-v3-turbo'],
    isCloud: false,
  },
  {
    id: 'vyra-cloud',
    name: 'Vyra Cloud STT (Managed)',
    description: 'Managed cloud speech-to-text gateway',
    badge: 'Cloud · Managed',
    requiresApiKey: false,
    defaultModel: 'default',
    defaultBaseUrl: 'http://127.0.0.1:5000',
    models: ['default', 'whisper-large-v3-turbo', 'nova-3'],
    isCloud: true,
  },
  {
    id: 'openai',
    name: 'OpenAI Whisper',
    description: 'OpenAI Audio Transcriptions API',
    badge: 'Cloud · OpenAI API',
    requiresApiKey: true,
    defaultModel: 'whisper-1',
    defaultBaseUrl: `${speechProviders.openai}/v1`,
    models: ['whisper-1', 'gpt-4o-transcribe', 'gpt-4o-mini-transcribe'],
    // It talks, and transcribes nothing.
    retiredModels: ['gpt-4o-audio-preview'],
    isCloud: true,
  },
  {
    id: 'groq',
    name: 'Groq Whisper LPU',
    description: 'Groq LPU-hosted Whisper API',
    badge: 'Cloud · Groq LPU',
    requiresApiKey: true,
    defaultModel: 'whisper-large-v3-turbo',
    defaultBaseUrl: `${speechProviders.groq}/openai/v1`,
    models: ['whisper-large-v3-turbo', 'whisper-large-v3'],
    retiredModels: ['distil-whisper-large-v3-en'],
    isCloud: true,
  },
  {
    id: 'deepgram',
    name: 'Deepgram Nova-3',
    description: 'Deepgram Nova speech recognition API',
    badge: 'Cloud · Deepgram API',
    requiresApiKey: true,
    defaultModel: 'nova-3',
    defaultBaseUrl: speechProviders.deepgram,
    models: ['nova-3', 'nova-2', 'nova-2-general', 'nova-2-meeting'],
    isCloud: true,
  },
  {
    id: 'assemblyai',
    name: 'AssemblyAI Universal',
    description: 'AssemblyAI asynchronous speech-to-text API',
    badge: 'Cloud · AssemblyAI API',
    requiresApiKey: true,
    defaultModel: 'universal-3-5-pro',
    defaultBaseUrl: `${speechProviders.assemblyai}/v2`,
    models: ['universal-3-5-pro', 'universal-2'],
    retiredModels: ['best', 'nano', 'slam-1', 'universal'],
    isCloud: true,
  },
  {
    id: 'google',
    name: 'Google Gemini Flash',
    description: 'Google Generative Language multimodal audio API',
    badge: 'Cloud · Gemini Audio',
    requiresApiKey: true,
    defaultModel: 'gemini-flash-latest',
    defaultBaseUrl: `${speechProviders.google}/v1beta`,
    models: ['gemini-flash-latest', 'gemini-flash-lite-latest'],
    retiredModels: ['gemini-2.0-flash', 'gemini-1.5-flash'],
    isCloud: true,
  },
  {
    id: 'custom',
    name: 'Custom (OpenAI Compatible)',
    description: 'Custom OpenAI-compatible audio transcriptions endpoint',
    badge: 'Self-Hosted · Proxy',
    requiresApiKey: false,
    defaultModel: 'whisper-1',
    defaultBaseUrl: 'http://127.0.0.1:8000/v1',
    models: ['whisper-1', 'custom'],
    isCloud: true,
  },
]

/** The model to ask for: the service's default for none, and for one that it no longer has. */
export function usableModel(provider: string, modelId: string | undefined): string {
  const chosen = modelId?.trim() ?? ''
  const meta = providerMeta(provider)
  return chosen && !meta?.retiredModels?.includes(chosen) ? chosen : (meta?.defaultModel ?? '')
}

export function providerMeta(id: string): STTProviderMeta | undefined {
  return STT_PROVIDERS_META.find((meta) => meta.id === id)
}
