import { powershellPath } from '../system/powershell.ts'

/** One child process that speaks one text. */
export interface TTSCommand {
  command: string
  args: string[]
  extraEnv?: Record<string, string>
  /** What the process reads from its standard input. */
  input?: string
  windowsHide: boolean
}

const MAC_WORDS_PER_MINUTE = 180
const LINUX_WORDS_PER_MINUTE = 175

/** The text stands in the environment, never in the script, so nothing in it is read as script. */
export function buildWindowsSapiCommand(text: string, speed: number | undefined): TTSCommand {
  const script = [
    'Add-Type -AssemblyName System.Speech',
    '$speaker = New-Object System.Speech.Synthesis.SpeechSynthesizer',
    `$speaker.Rate = ${windowsRate(speed)}`,
    '$speaker.Speak([string]$env:VYRA_TTS_TEXT)',
    '$speaker.Dispose()',
  ].join('\n')
  return {
    command: powershellPath(),
    args: ['-NoProfile', '-NonInteractive', '-Command', script],
    extraEnv: { VYRA_TTS_TEXT: text },
    windowsHide: true,
  }
}

/** Other users of the machine can list what stands in a command line. */
export function buildMacSayCommand(text: string, speed: number | undefined): TTSCommand {
  const rate = speed ? Math.round(MAC_WORDS_PER_MINUTE * speed) : MAC_WORDS_PER_MINUTE
  return { command: 'say', args: ['-r', String(rate), '-f', '-'], input: text, windowsHide: false }
}

/** Its own default voice is always English. Words in another alphabet are read in a language that has it. */
export function buildEspeakCommand(text: string, speed: number | undefined, language: string): TTSCommand {
  const rate = Math.round(LINUX_WORDS_PER_MINUTE * (speed || 1))
  return {
    command: 'espeak-ng',
    args: ['-v', language, '-s', String(rate), '--stdin'],
    input: text,
    windowsHide: false,
  }
}

function windowsRate(speed: number | undefined): number {
  if (!speed || !Number.isFinite(speed)) return 0
  return Math.min(10, Math.max(-10, Math.round((speed - 1) * 5))) || 0
}
