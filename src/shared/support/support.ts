export interface SupportDiagnostics {
  machineId: string
  appVersion: string
  platform: string
  osRelease: string
  activeAudioDevice: string
  sttEngine: string
  sttModel: string
  gpuAccelerated: boolean
  vramAvailableMb: number
  recentErrors: SupportErrorEntry[]
}

interface SupportErrorEntry {
  message: string
  [field: string]: unknown
}

export interface SupportAnswer {
  answer: string
  confidence: number
  suggestedAction?: 'open_audio_settings' | 'open_stt_settings'
}

/** Empty texts count as not given. */
export interface SupportTicketRequest {
  customerEmail?: string
  userEmail?: string
  category?: string
  priority?: string
  subject?: string
  description?: string
  diagnostics?: Partial<SupportDiagnostics>
  diagnosticsSnapshot?: Partial<SupportDiagnostics>
  slaDueAt?: number
}

export interface SupportTicket {
  id: string
  userId: string
  customerEmail: string
  category: string
  priority: string
  status: 'open'
  subject: string
  description: string
  diagnostics?: Partial<SupportDiagnostics>
  slaDueAt: number
  createdAt: number
  updatedAt: number
}
