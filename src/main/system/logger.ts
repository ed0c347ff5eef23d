import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { app } from 'electron'
import { localDayKey } from '../../shared/time/day-key.ts'

const FILE_SIZE_LIMIT = 5_242_880
/** Links, servers and other programs have their say in the log, but not at any length. */
const LONGEST_LINE = 4000

type LogLevel = 'info' | 'warn' | 'error' | 'debug'
export type CategoryLogger = Record<LogLevel, (message: string, ...values: unknown[]) => void>

/** One log for the whole main process; the category tells its areas apart. Logging never throws. */
export function getLogger(category: string): CategoryLogger {
  const at =
    (level: LogLevel) =>
    (message: string, ...values: unknown[]) =>
      writeLogLine(level, `[${category}] ${message}`, values)
  return { info: at('info'), warn: at('warn'), error: at('error'), debug: at('debug') }
}

let file: { descriptor: number; size: number } | undefined
/** Lines from before the data folder is fixed wait here for the file. */
let early: string[] | undefined = []

/** Starts the file output. */
export function initLoggerService(): void {
  const waiting = early
  early = undefined
  if (waiting?.length) writeToFile(waiting.join(''))
}

export function logFilePath(): string {
  return join(app.getPath('userData'), 'logs', 'main.log')
}

/** For the few lines that have no category. */
export function writeLogLine(level: LogLevel, text: string, values: unknown[] = []): void {
  try {
    const now = new Date()
    const two = (number: number) => String(number).padStart(2, '0')
    const time = `${two(now.getHours())}:${two(now.getMinutes())}:${two(now.getSeconds())}.${String(now.getMilliseconds()).padStart(3, '0')}`
    const line = asOneEntry([text, ...values.map(asText)].join(' '))
    const fileLine = `[${localDayKey(now)} ${time}] [${level}] ${line}\n`
    if (!early) writeToFile(fileLine)
    else if (early.length < 1000) early.push(fileLine)
    process[level === 'error' || level === 'warn' ? 'stderr' : 'stdout'].write(`[${time}] [${level}] ${line}\n`)
  } catch {
    // A full disk or a closed console is no reason to stop the caller.
  }
}

/**
 * Nothing but an error's stack continues on a line of its own, indented: a text from outside could write
 * lines that look like ours, or steer the terminal that shows them.
 */
function asOneEntry(text: string): string {
  const entry = text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}…` : text
  return entry.replace(/(?!\n {4}at )[\p{Cc}\u2028\u2029]/gu, (character) =>
    character === '\n' ? '\\n' : `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}

/** Of an error its stack alone: other members may carry what was asked for, an address with a token in it for one. */
function asText(value: unknown): string {
  if (value instanceof Error) return value.stack ?? String(value)
  return typeof value === 'string' ? value : inspect(value, { breakLength: Number.POSITIVE_INFINITY, compact: true })
}

/** Keeps one older file beside the current one, so that the newest lines are always there. */
function writeToFile(line: string): void {
  try {
    if (file && file.size >= FILE_SIZE_LIMIT) {
      closeSync(file.descriptor)
      file = undefined
      startNewFile()
    }
    file ??= openLogFile()
    file.size += writeSync(file.descriptor, line)
  } catch {
    // The console line still gets out.
  }
}

function startNewFile() {
  try {
    renameSync(logFilePath(), `${logFilePath()}.old`)
  } catch {
    // Somebody holds the file: better a longer log than lost lines.
  }
}

function openLogFile() {
  mkdirSync(join(logFilePath(), '..'), { recursive: true })
  const descriptor = openSync(logFilePath(), 'a')
  return { descriptor, size: fstatSync(descriptor).size }
}
