import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('NativeWavPlayer')

/** The path reaches the script through the environment, so that no character in it is read as script. */
const WINDOWS_SCRIPT = '(New-Object Media.SoundPlayer $env:VYRA_SOUND_PATH).PlaySync()'

/**
 * Starting a process holds this one up for some milliseconds. The recorder that a sound announces and
 * the paste that follows one come first.
 */
const HEAD_START_MS = 8

/** Hands a file to the operating system's player and never waits for it. */
export function playWavNative(filePath: string): void {
  setTimeout(startPlayer, HEAD_START_MS, filePath)
}

function startPlayer(filePath: string): void {
  try {
    if (!existsSync(filePath)) return
    if (process.platform === 'win32') {
      const env = { ...process.env, VYRA_SOUND_PATH: filePath }
      run('powershell', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT], 'Sound play', env)
    } else if (process.platform === 'darwin') {
      run('/usr/bin/afplay', [filePath], 'afplay')
    } else {
      run('aplay', ['-q', filePath], 'aplay')
    }
  } catch (thrown) {
    log.debug(`Sound play error: ${causeOf(thrown)}`)
  }
}

function run(program: string, args: string[], name: string, env?: NodeJS.ProcessEnv): void {
  execFile(program, args, { windowsHide: true, env }, (failure) => {
    if (failure) log.debug(`${name} failed: ${failure.message}`)
  })
}
