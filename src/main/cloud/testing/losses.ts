import type { Backend } from '../../../../outside/cloud/backend.ts'
import { removeOwnerlessRecordings } from '../../../../outside/cloud/edge-functions/remove-recordings/remove-ownerless.ts'
import type { CopyState } from './copy.ts'

/** What is wrong with copies that had all the time they needed: nothing, if all is well. */
export function findLosses([first, ...others]: CopyState[]): string[] {
  if (!first) return ['There is no copy']
  const losses: string[] = []
  for (const [index, other] of others.entries()) {
    for (const [kind, rows] of Object.entries(other.rows)) {
      const here = first.rows[kind] ?? []
      for (const row of rows) if (!here.includes(row)) losses.push(`${kind}: only copy ${index + 1} has "${row}"`)
      for (const row of here) if (!rows.includes(row)) losses.push(`${kind}: copy ${index + 1} lacks "${row}"`)
    }
  }
  for (const [index, { waiting, rows }] of [first, ...others].entries()) {
    if (waiting > 0) losses.push(`Copy ${index} still has ${waiting} change(s) to send`)
    if (rows.account?.join() !== 'true') losses.push(`Copy ${index} was signed out: ${rows.account?.join()}`)
  }

  const edits = lastEdits([first, ...others])
  for (const [key, texts] of edits) {
    const [entity = '', id = ''] = key.split(' ')
    if (!(entity in first.rows)) continue
    const row = first.rows[entity]?.find((row) => row.startsWith(id))
    const text = row?.slice(id.length + 1) ?? null
    const isGone = !row && edits.get(`${entity.split('.')[0]} ${id}`)?.has(null)
    if (!isGone && !texts.has(text))
      losses.push(`${key} ended as ${text}, but was last edited to ${[...texts].join(' or ')}`)
  }
  return losses
}

/** What each copy did last to a row; any of them may have won. */
function lastEdits(states: readonly CopyState[]): Map<string, Set<string | null>> {
  const last = new Map<string, Set<string | null>>()
  for (const { edits } of states) {
    for (const [key, text] of new Map(edits.map(({ entity, id, text }) => [`${entity} ${id}`, text]))) {
      last.set(key, (last.get(key) ?? new Set()).add(text))
    }
  }
  return last
}

/** Every recording of what is still there has to be on the server, and two days later no other one. */
export async function findLostRecordings(backend: Backend, states: readonly CopyState[]): Promise<string[]> {
  await backend.database.query(`update stand_in.clock
    set speed = extract(epoch from stand_in.now() + interval '2 days' - start) / extract(epoch from now() - start)`)
  await removeOwnerlessRecordings(backend)
  const stored = await backend.database.query<{ name: string }>('select name from storage.objects')
  const onServer = new Set(stored.map(({ name }) => name.split('/').at(-1)?.replace('.wav', '')))
  const kept = new Set([...(states[0]?.rows.history ?? []), ...(states[0]?.rows.meetings ?? [])].map(idOf))
  const edits = states.flatMap(({ edits }) => edits)
  const recorded = edits.filter(({ entity, id }) => entity.endsWith('_audio') && kept.has(id)).map(({ id }) => id)
  // An entry that one deletes while another edits it may stay, but its sound goes with the deletion.
  const deleted = new Set(edits.filter(({ text }) => text === null).map(({ id }) => id))
  const expected = recorded.filter((id) => !deleted.has(id))
  return [
    ...expected.filter((id) => !onServer.has(id)).map((id) => `The recording of ${id} is not on the server`),
    ...[...onServer]
      .filter((id) => !recorded.includes(id ?? ''))
      .map((id) => `The recording of ${id} belongs to nothing`),
  ]
}

function idOf(row: string): string {
  return row.split(' ', 1)[0] ?? ''
}
