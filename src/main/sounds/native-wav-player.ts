import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { causeOf } from '../../shared/errors.ts'
import { loadForeignFunctions } from '../system/foreign-functions.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('NativeWavPlayer')

let playOnWindows: ((path: string, module: number, flags: number) => number) | undefined

/** From a file, in the background, and no other sound in its place. */
const WINDOWS_FLAGS = 0x20000 | 0x1 | 0x2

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
      playOnWindows ??= loadForeignFunctions()
        .load('winmm.dll')
        .func('int __stdcall PlaySoundW(str16 path, uintptr_t module, uint32_t flags)')
      if (!playOnWindows(filePath, 0, WINDOWS_FLAGS)) log.debug('Sound play failed')
    } else if (process.platform === 'darwin') {
      run('/usr/bin/afplay', [filePath], 'afplay')
    } else {
      run('aplay', ['-q', filePath], 'aplay')
    }
  } catch (thrown) {
    log.debug(`Sound play error: ${causeOf(thrown)}`)
  }
}

function run(program: string, args: string[], name: string): void {
  execFile(program, args, (failure) => {
    if (failure) log.debug(`${name} failed: ${failure.message}`)
  })
}
