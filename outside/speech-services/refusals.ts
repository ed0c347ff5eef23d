import type { IncomingHttpHeaders } from 'node:http'

export interface SpeechRequest {
  service: string
  path: string
  authorization: string | undefined
  headers: IncomingHttpHeaders
  body: string
  /** A form's fields in order: texts with their values, files with name, type and size. */
  fields: [name: string, value: string][]
}

/**
 * What the services refuse today, from the types of their own clients (openai 6, groq-sdk 1, @deepgram/sdk 5,
 * assemblyai 4, @google/genai 2). When a service gives something up, it goes in here first.
 */
export function refusalOf(request: SpeechRequest): { status: number; body: unknown } | undefined {
  const words = RULES[request.service]?.(request)
  if (!words) return undefined
  const body = {
    deepgram: { err_code: 'Bad Request', err_msg: words },
    assemblyai: { error: words },
  }[request.service]
  return { status: 400, body: body ?? { error: { message: words } } }
}

const RULES: Record<string, (request: SpeechRequest) => string | undefined> = {
  openai(request) {
    const field = Object.fromEntries(request.fields)
    if (!request.path.endsWith('/audio/transcriptions')) return undefined
    return (
      unknownOf(['whisper-1', 'gpt-4o-transcribe', 'gpt-4o-mini-transcribe'], field.model) ??
      (field.model !== 'whisper-1' && field.response_format !== 'json'
        ? `response_format '${field.response_format}' is not compatible with model '${field.model}'. Use 'json' instead.`
        : unknownFields(FORM_FIELDS, request.fields))
    )
  },
  groq(request) {
    if (!request.path.endsWith('/audio/transcriptions')) return undefined
    const { model } = Object.fromEntries(request.fields)
    return (
      unknownOf(['whisper-large-v3', 'whisper-large-v3-turbo'], model) ?? unknownFields(FORM_FIELDS, request.fields)
    )
  },
  deepgram({ path }) {
    const { pathname, searchParams } = new URL(path, 'http://deepgram')
    if (pathname !== '/v1/listen') return undefined
    const model = searchParams.get('model') ?? ''
    if (model.startsWith('nova-3') && searchParams.has('keywords')) {
      return 'Keywords are not supported for Nova-3. Use keyterm instead.'
    }
    if (!model.startsWith('nova-3') && searchParams.has('keyterm')) return 'Keyterm is only supported for Nova-3.'
    return unknownFields(
      ['model', 'smart_format', 'punctuate', 'language', 'detect_language', 'keyterm', 'keywords'],
      [...searchParams],
    )
  },
  assemblyai({ path, body }) {
    if (path !== '/transcript') return undefined
    const job = JSON.parse(body) as Record<string, unknown>
    if ('speech_model' in job) return '"speech_model" is deprecated. Use "speech_models" instead.'
    const models = job.speech_models
    if (!Array.isArray(models) || models.length === 0) return '"speech_models" must be a non-empty list'
    for (const model of models) {
      const unknown = unknownOf(['universal-3-5-pro', 'universal-2'], model)
      if (unknown) return unknown
    }
    if ('word_boost' in job) return '"word_boost" is not supported by these models. Use "keyterms_prompt" instead.'
    return unknownFields(
      [
        'audio_url',
        'speech_models',
        'punctuate',
        'format_text',
        'language_code',
        'language_detection',
        'keyterms_prompt',
      ],
      Object.entries(job),
    )
  },
  google({ path, body }) {
    const model = /^\/models\/([^:]+):generateContent/.exec(path)?.[1]
    if (!model) return undefined
    return (
      unknownOf(['gemini-flash-latest', 'gemini-flash-lite-latest', 'gemini-pro-latest'], model) ??
      unknownFields(['systemInstruction', 'contents', 'generationConfig'], Object.entries(JSON.parse(body)))
    )
  },
}

const FORM_FIELDS = ['file', 'model', 'response_format', 'language', 'prompt', 'temperature']

function unknownOf(models: string[], model: unknown): string | undefined {
  return models.includes(String(model)) ? undefined : `The model '${model}' does not exist or is no longer available.`
}

function unknownFields(known: string[], given: [string, unknown][]): string | undefined {
  const unknown = given.find(([name]) => !known.includes(name))
  return unknown && `Unknown parameter: '${unknown[0]}'.`
}
