/**
 * The outside services that the program knows by address. A publisher fills in the cloud backend;
 * while its address is empty, the cloud account answers that it is not configured.
 */
export const SERVICE_ADDRESSES = {
  speechProviders: {
    openai: 'https://api.openai.com',
    groq: 'https://api.groq.com',
    deepgram: 'https://api.deepgram.com',
    assemblyai: 'https://api.assemblyai.com',
    google: 'https://generativelanguage.googleapis.com',
  },
  /** Where the page holds a realtime conversation, with a key from the cloud backend. */
  realtimeVoiceCalls: 'https://api.openai.com/v1/realtime/calls',
  /** The environment variables SUPABASE_URL and SUPABASE_ANON_KEY come before these. */
  cloudBackend: {
    url: '',
    publishableKey: 'sb_publishable_Kq7mWz2pLx-Hd8nTb_Rf3vYc9GsJe4A',
    /** For a backend whose sign-in knows no code exchange: any link could then sign the user in somewhere else. */
    acceptsTokensInLinks: false,
  },
  /** Where each vendor hands out its keys. */
  keyPages: {
    openai: 'https://platform.openai.com/api-keys',
    groq: 'https://console.groq.com/keys',
    deepgram: 'https://console.deepgram.com/',
    google: 'https://aistudio.google.com/app/apikey',
    assemblyai: 'https://www.assemblyai.com/dashboard',
  },
  modelServerDownload: 'https://ollama.com/download',
  /** Where users write to; a publisher names a mailbox of their own. */
  supportEmail: 'support@vyra.example',
  /** The HTTPS address of the release feed's "latest" folder. */
  updateFeed: '',
  /** The public half (PEM) of the Ed25519 pair that signs each release's manifest. Without it no update is installed. */
  updateSigningKey: '',
} as const
