import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import type { RemoteRow } from '../remote-port.ts'
import { type Column, type Columns, STAYS_HERE } from './columns.ts'

export interface LocalRow {
  id: string
}

type Field = readonly [name: string, column: Column<unknown>]

/** The rows of one kind as this device keeps them, with what the server calls their fields. */
export interface SyncedRows<Row extends LocalRow = LocalRow> {
  readonly entity: SyncEntity
  readonly fields: readonly Field[]
  /** Those that there still are. */
  read(ids: readonly string[]): Row[]
}

export function syncedRows<Row extends LocalRow>(
  entity: SyncEntity,
  columns: Columns<Row>,
  read: SyncedRows<Row>['read'],
): SyncedRows<Row> {
  const all = Object.entries(columns) as [string, Column<unknown> | typeof STAYS_HERE][]
  const fields = all.filter((entry): entry is [string, Column<unknown>] => entry[1] !== STAYS_HERE)
  return { entity, fields, read }
}

/** Hundreds of them at once hold up the hotkeys. */
export function haveLongTexts({ entity }: SyncedRows): boolean {
  return entity.startsWith('meeting')
}

export function toRemote(row: LocalRow, fields: readonly Field[]): RemoteRow {
  const values = row as unknown as Record<string, unknown>
  return Object.fromEntries(fields.map(([field, { name, send }]) => [name, send(values[field])]))
}
