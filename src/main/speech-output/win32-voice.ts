import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface, type Interface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { POWERSHELL_FROM_INPUT, powershellPath } from '../system/powershell.ts'
import { withTimeLimit } from '../system/time-limit.ts'

const BEGIN =
  'Add-Type -AssemblyName System.Speech; $voice = New-Object System.Speech.Synthesis.SpeechSynthesizer; $own = $voice.Voice'
/** Between two questions of a conversation it stays. */
const IDLE_MS = 60_000
/** Even the slowest voice is through by then; a PowerShell that is held up never answers. */
const LONGEST_START_MS = 30_000
const LONGEST_CHARACTER_MS = 1000

type Reader = ChildProcessByStdio<Writable, Readable, null>

const startReader = (): Reader =>
  spawn(powershellPath(), POWERSHELL_FROM_INPUT, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })

/** Reads texts aloud with the voice of Windows. One process reads them all, as each takes a second to start. */
export class Win32Voice {
  readonly #startReader: () => Reader
  #reader: { process: Reader; answers: Interface; ended: Promise<unknown>; hasEnded: boolean } | undefined
  #idle: NodeJS.Timeout | undefined

  constructor(start: () => Reader = startReader) {
    this.#startReader = start
  }

  /** Resolves when the text has been spoken or stopped. */
  async speak(text: string, speed: number | undefined, language: string): Promise<void> {
    clearTimeout(this.#idle)
    if (this.#reader?.hasEnded) this.#reader = undefined
    this.#reader ??= this.#start()
    const reader = this.#reader
    const answered = Promise.race([once(reader.answers, 'line'), reader.ended.then(() => ['ended'])])
    reader.process.stdin.write(`${speechCommand(text, speed, language)}\n`)
    const longest = LONGEST_START_MS + text.length * LONGEST_CHARACTER_MS
    const [answer] = await withTimeLimit(answered, longest, () => ['no answer'])
    if (this.#reader !== reader) return
    if (answer !== 'spoken') {
      this.stop()
      throw new VyraError(ErrorCode.ConversationTTSFailed, `PowerShell: ${answer}`).because('error.powershell')
    }
    this.#idle = setTimeout(() => this.stop(), IDLE_MS).unref()
  }

  stop(): void {
    clearTimeout(this.#idle)
    this.#reader?.process.kill()
    this.#reader = undefined
  }

  #start() {
    const process = this.#startReader()
    const ended = new Promise((resolve) => process.once('error', resolve).once('close', resolve))
    process.stdin.on('error', () => {})
    process.stdin.write(`${BEGIN}\n`)
    const reader = { process, answers: createInterface(process.stdout), ended, hasEnded: false }
    void ended.then(() => {
      reader.hasEnded = true
    })
    return reader
  }
}

/** Nothing of the text can be read as script: all but letters, digits and blanks are numbers. */
function speechCommand(text: string, speed: number | undefined, language: string): string {
  const escaped = text.replaceAll(/[^a-z0-9 ]/gi, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)
  const speak = `$voice.Rate = ${rateOf(speed)}; $voice.Speak([regex]::Unescape('${escaped}'))`
  return `try { try { ${chooseVoice(language)} } catch { }; ${speak}; 'spoken' } catch { "failed: $($_.FullyQualifiedErrorId)" }`
}

/** By itself it reads everything in the user's own voice, which is left only for a language that it doesn't speak. */
function chooseVoice(language: string): string {
  const culture = language === 'zh' ? 'zh-CN' : language.replaceAll(/[^a-z-]/gi, '')
  const installed = '$voice.GetInstalledVoices() | Where-Object { $_.Enabled } | ForEach-Object { $_.VoiceInfo }'
  const speaksIt = `Where-Object { $_.Culture.Name -like '${culture}*' } | Select-Object -First 1`
  return `$fit = @($own) + @(${installed}) | ${speaksIt}; if (-not $fit) { $fit = $own }; $voice.SelectVoice($fit.Name)`
}

function rateOf(speed: number | undefined): number {
  if (!speed || !Number.isFinite(speed)) return 0
  return Math.min(10, Math.max(-10, Math.round((speed - 1) * 5))) || 0
}
