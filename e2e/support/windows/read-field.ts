/** Runs on the Windows machine and prints what the speech engine reads of the focused field. */
import { readFocusedField } from '../../../speech-engine/focus/focused-field.ts'

let reading = await readFocusedField()
// Its reader may still be starting, and the program be busy.
for (let tries = 0; !reading.available && tries < 20; tries++) reading = await readFocusedField()
console.log(JSON.stringify(reading))
process.exit(0)
