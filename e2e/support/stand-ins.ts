import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A sentence that is read aloud. */
export const SPEECH = join(import.meta.dirname, '../recordings/meeting-point.wav')

/** A shell script in the place of a program that the machine lacks or that a test watches. */
export function writeProgram(file: string, script: string): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, 0o755)
}

/** For the scripted speech engine, which needs no model but must be allowed to start. */
export function pretendSpeechModel(dataFolder: string, id = 'large-v3-turbo'): void {
  const model = join(dataFolder, 'whisper-models', id)
  mkdirSync(model, { recursive: true })
  writeFileSync(join(model, 'model.bin'), 'in place')
}
