/** Reads the focused field of Windows whenever it is asked to: a process of its own, since a program that hangs holds it up. */
import { readAutomationField } from './automation-field.ts'
import { isClassicField, readClassicField } from './classic-field.ts'
import type { Reading } from './reading.ts'
import { focusedControl, seeRealPixels } from './windows-calls.ts'

seeRealPixels()

function read(): Reading {
  const control = focusedControl()
  return control && isClassicField(control) ? readClassicField(control) : readAutomationField()
}

process.on('message', () => {
  let answer: Reading
  try {
    answer = read()
  } catch (thrown) {
    answer = { available: false, reason: `focus-lost:${thrown instanceof Error ? thrown.message : thrown}` }
  }
  process.send?.(answer)
})
process.on('disconnect', () => process.exit(0))
process.send?.('ready')
