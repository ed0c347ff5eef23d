import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { loadForeignFunctions } from '../system/foreign-functions.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('NativeWavPlayer')

let playOnWindows: ((path: string, module: number, flags: number) => number) | undefined

/** From a file, in the background, and no other sound in its place. */
const WINDOWS_FLAGS = 0x20000 | 0x1 | 0x2

/** Hands a file to the operating system's player, once the recorder or the paste that it announces is on its way. */
export function playWavNative(filePath: string): void {
  setImmediate(startPlayer, filePath)
}

function startPlayer(filePath: string): void {
  try {
    if (!existsSync(filePath)) return
    if (process.platform === 'win32') {
      playOnWindows ??= loadForeignFunctions()
        .load('winmm.dll')
        .func('int __stdcall PlaySoundW(str16 path, uintptr_t module, uint32_t flags)')
      if (!playOnWindows(filePath, 0, WINDOWS_FLAGS)) log.debug('Sound play failed')
      return
    }
    const isMac = process.platform === 'darwin'
    const player = isMac ? '/usr/bin/afplay' : 'aplay'
    execFile(player, isMac ? [filePath] : ['-q', filePath], (failure) => {
      if (failure) log.debug(`${player} failed: ${failure.message}`)
    })
  } catch (thrown) {
    log.debug(`Sound play error: ${causeOf(thrown)}`)
  }
}
