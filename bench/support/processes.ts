import { readdirSync, readFileSync } from 'node:fs'

const TICKS_A_SECOND = 100

interface Process {
  id: number
  name: string
  cpuMs: number
  /** Its own, and its part of what it shares with others. */
  megabytes: number
}

/** A process with all those that it started, itself first. */
export function processTree(root: number): Process[] {
  const children = new Map<number, number[]>()
  const found = new Map<number, Omit<Process, 'megabytes'>>()
  for (const entry of readdirSync('/proc').map(Number).filter(Boolean)) {
    const stat = read(entry, 'stat')
    // The name may hold spaces and brackets.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const parent = Number(fields[1])
    children.set(parent, [...(children.get(parent) ?? []), entry])
    const cpuMs = ((Number(fields[11]) + Number(fields[12])) * 1000) / TICKS_A_SECOND
    found.set(entry, { id: entry, name: stat.slice(stat.indexOf('(') + 1, stat.lastIndexOf(')')), cpuMs })
  }
  const ids = [root]
  for (const id of ids) ids.push(...(children.get(id) ?? []))
  return ids.flatMap((id) => {
    const megabytes = Number(/^Pss:\s+(\d+)/m.exec(read(id, 'smaps_rollup'))?.[1] ?? 0) / 1024
    const process = found.get(id)
    return process ? [{ ...process, megabytes }] : []
  })
}

function read(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8')
  } catch {
    return ''
  }
}
