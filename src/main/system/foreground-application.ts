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

/** Two lines: the frontmost process and the title of its front window; both empty on any error. */
const FRONT_WINDOW_SCRIPT = `try
  tell application "System Events"
    set frontProcess to first process whose frontmost is true
    set processName to name of frontProcess
    set windowName to ""
    try
      set windowName to name of front window of frontProcess
    end try
  end tell
  return processName & linefeed & windowName
on error
  return linefeed
end try`

export function createDefaultForegroundWindowPort(platform: NodeJS.Platform = process.platform): ForegroundWindowPort {
  switch (platform) {
    case 'win32':
      return createWin32ForegroundWindowPort()
    case 'darwin':
      return createDarwinForegroundWindowPort()
    default:
      return createNullForegroundWindowPort()
  }
}

function createWin32ForegroundWindowPort(): ForegroundWindowPort {
  return {
    async current() {
      const info = getForegroundWindowInfo()
      return { appName: given(info?.appName.replace(/\.exe$/i, '')), windowTitle: given(info?.title) }
    },
  }
}

function createDarwinForegroundWindowPort(): ForegroundWindowPort {
  return {
    async current() {
      try {
        const { stdout } = await promisify(execFile)('/usr/bin/osascript', ['-e', FRONT_WINDOW_SCRIPT], {
          timeout: 3000,
          encoding: 'utf8',
        })
        const [appName, windowTitle] = stdout.split('\n')
        return { appName: given(appName), windowTitle: given(windowTitle) }
      } catch (thrown) {
        getLogger('ScreenContextService').warn(`osascript active window query failed: ${causeOf(thrown)}`)
        return { appName: null, windowTitle: null }
      }
    },
  }
}

function createNullForegroundWindowPort(): ForegroundWindowPort {
  return { current: async () => ({ appName: null, windowTitle: null }) }
}

function given(text: string | undefined): string | null {
  return text?.trim() || null
}
