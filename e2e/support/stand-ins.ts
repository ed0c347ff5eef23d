import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A sentence that a person reads aloud. */
export const SPEECH = '/usr/share/pocketsphinx/test/data/librivox/sense_and_sensibility_01_austen_64kb-0930.wav'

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
