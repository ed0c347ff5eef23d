import { withCopies } from './copies.ts'
import { type Chance, randomNumbers } from './many-copies.ts'

const LINES = 13

/**
 * Records meetings on one copy while another reads them, quits, is killed and starts again. Answers what is missing
 * of them anywhere: nothing, if all is well.
 */
export function recordBesideRestarts({ seed, meetings }: { seed: number; meetings: number }): Promise<string[]> {
  const chance = randomNumbers(seed)
  return withCopies(2, async (backend, [recorder, other]) => {
    if (!recorder || !other) return ['There are no copies']
    for (const copy of [recorder, other]) {
      await copy.start(0)
      await copy.ask('signIn')
    }
    const losses: string[] = []
    for (let meeting = 0; meeting < meetings; meeting++) {
      const id = await recorder.ask('startMeeting')
      const lines = Array.from({ length: LINES }, (_, line) => `line ${line} of meeting ${meeting}`)
      for (const line of lines) {
        await recorder.ask('say', line)
        await disturb(chance)
      }
      await recorder.ask('stopMeeting')
      for (let round = 0; round < 3; round++) {
        await disturb(chance)
        for (const copy of [recorder, other]) await copy.ask('syncNow')
      }
      const [stored] = await backend.database.query<{ text: string }>(
        `select status || raw_transcript as text from meetings where id = '${id}'`,
      )
      const texts = {
        server: stored?.text,
        recorder: await recorder.ask('meeting', id),
        other: await other.ask('meeting', id),
      }
      for (const [place, text] of Object.entries(texts)) {
        const missing = lines.filter((line) => !text?.includes(line))
        if (missing.length > 0 || !text?.startsWith('completed'))
          losses.push(`${place} lacks ${missing.length} lines: ${text}`)
      }
    }
    return losses

    async function disturb(chance: Chance): Promise<void> {
      const kind = chance()
      if (kind < 0.2) await recorder?.ask('syncNow')
      // So that the server gets what was said so far.
      else if (kind < 0.3) await recorder?.ask('nameMeeting', `renamed at ${kind}`)
      else if (kind < 0.45) await other?.ask('syncNow')
      else if (kind < 0.6) await other?.startAgain(0)
      else if (kind < 0.75) {
        await other?.quit()
        await other?.start(0)
      }
    }
  })
}
