import { powershellPath } from '../system/powershell.ts'

/** One child process that speaks one text. */
export interface TTSCommand {
  command: string
  args: string[]
  /** What the process reads from its standard input. */
  input?: string
  extraEnv?: Record<string, string>
}

const MAC_WORDS_PER_MINUTE = 180
const LINUX_WORDS_PER_MINUTE = 175
/** What a Mac itself reads with. Its list begins with voices made for fun, such as a croaking English one. */
const MAC_VOICES = /^(Alice|Anna|Kanya|Kyoko|Linh|Luciana|Meijia|Milena|Mónica|Samantha|Thomas|Tingting|Yuna)$/

/** Other users of the machine can list what stands in a command line. */
export function buildMacSayCommand(text: string, speed: number | undefined, voice?: string): TTSCommand {
  const rate = speed ? Math.round(MAC_WORDS_PER_MINUTE * speed) : MAC_WORDS_PER_MINUTE
  return { command: 'say', args: [...(voice ? ['-v', voice] : []), '-r', String(rate), '-f', '-'], input: text }
}

/** Of a Mac's list, as "Yuna    ko_KR    # 안녕하세요.", the best voice that speaks a language such as "ko" or "zh-TW". */
export function findMacVoice(list: string, language: string): string | undefined {
  const wanted = language === 'zh' ? 'zh_CN' : language.replace('-', '_')
  const names = [...list.matchAll(/^(.+?) +([a-z]{2,3}_\w+) +#/gm)]
    .filter(([, , locale]) => locale?.startsWith(wanted))
    .map(([, name]) => name ?? '')
  return names.find((name) => MAC_VOICES.test(name)) ?? names[0]
}

/** Its own default voice is always English. Words in another alphabet are read in a language that has it. */
export function buildEspeakCommand(text: string, speed: number | undefined, language: string): TTSCommand {
  const rate = Math.round(LINUX_WORDS_PER_MINUTE * (speed || 1))
  return {
    command: 'espeak-ng',
    args: ['-v', language, '-s', String(rate), '--stdin'],
    input: text,
  }
}

/** The text comes through the environment, so that nothing of it is ever read as script. */
export function buildWindowsSapiCommand(text: string, speed: number | undefined, language: string): TTSCommand {
  const script = [
    "$ErrorActionPreference = 'Stop'",
    'Add-Type -AssemblyName System.Speech',
    '$voice = New-Object System.Speech.Synthesis.SpeechSynthesizer',
    `try { ${chooseWindowsVoice(language)} } catch { }`,
    `$voice.Rate = ${windowsRate(speed)}`,
    '$voice.Speak($env:VYRA_TTS_TEXT)',
    '$voice.Dispose()',
  ]
  return {
    command: powershellPath(),
    args: ['-NoProfile', '-NonInteractive', '-Command', script.join('\n')],
    extraEnv: { VYRA_TTS_TEXT: text },
  }
}

/** By itself it reads everything in the user's own voice, which is left only for a language that it doesn't speak. */
function chooseWindowsVoice(language: string): string {
  const culture = language === 'zh' ? 'zh-CN' : language.replaceAll(/[^a-z-]/gi, '')
  const installed = '$voice.GetInstalledVoices() | Where-Object { $_.Enabled } | ForEach-Object { $_.VoiceInfo }'
  const speaksIt = `Where-Object { $_.Culture.Name -like '${culture}*' } | Select-Object -First 1`
  return `$fit = @($voice.Voice) + @(${installed}) | ${speaksIt}; if ($fit) { $voice.SelectVoice($fit.Name) }`
}

function windowsRate(speed: number | undefined): number {
  if (!speed || !Number.isFinite(speed)) return 0
  return Math.min(10, Math.max(-10, Math.round((speed - 1) * 5))) || 0
}
