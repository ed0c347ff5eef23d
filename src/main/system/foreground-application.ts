import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { causeOf } from '../../shared/errors.ts'
import { getForegroundWindowInfo } from './foreground-window.ts'
import { getLogger } from './logger.ts'

interface ForegroundApplication {
  appName: string | null
  windowTitle: string | null
}

export interface ForegroundWindowPort {
  current(): Promise<ForegroundApplication>
}

const UNKNOWN: ForegroundApplication = { appName: null, windowTitle: null }

/** Two lines: the frontmost process and the title of its front window; both empty on any error. */
const FRONT_WINDOW_SCRIPT = `try
  tell application "System Events"
    set frontProcess to first process whose frontmost is true
    set processName to name of frontProcess
    set windowName to ""
    try
      set windowName to name of front window of frontProcess
      if windowName is missing value then set windowName to ""
    end try
  end tell
  return processName & linefeed & windowName
on error
  return linefeed
end try`

export function createDefaultForegroundWindowPort(): ForegroundWindowPort {
  const readers: Partial<Record<NodeJS.Platform, ForegroundWindowPort['current']>> = {
    win32: askWindows,
    darwin: askSystemEvents,
  }
  return { current: readers[process.platform] ?? (async () => UNKNOWN) }
}

async function askWindows(): Promise<ForegroundApplication> {
  const info = getForegroundWindowInfo()
  return { appName: given(info?.appName.replace(/\.exe$/i, '')), windowTitle: given(info?.title) }
}

async function askSystemEvents(): Promise<ForegroundApplication> {
  try {
    const { stdout } = await promisify(execFile)('/usr/bin/osascript', ['-e', FRONT_WINDOW_SCRIPT], {
      timeout: 3000,
      encoding: 'utf8',
    })
    const [appName, windowTitle] = stdout.split('\n')
    return { appName: given(appName), windowTitle: given(windowTitle) }
  } catch (thrown) {
    getLogger('ScreenContextService').warn(`osascript active window query failed: ${causeOf(thrown)}`)
    return UNKNOWN
  }
}

function given(text: string | undefined): string | null {
  return text?.trim() || null
}
