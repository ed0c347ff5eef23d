import { parseJsonOrNull } from '../../../shared/parse-json.ts'
import { int, iso, ms, num, oneOf, str } from './values.ts'

/** What one field of the rows on this device is on the server. */
export interface Column<Value> {
  readonly name: string
  /** Nothing where the whole row is of no use with this value. */
  receive(value: unknown, updatedAt: number): Value | undefined
  send(value: Value): unknown
  /** "once", when the row is made, or "never", because the server alone counts it. */
  readonly sent?: 'once' | 'never'
}

/** Of a field that no other device gets. */
export const STAYS_HERE = 'stays here'

/** One entry for each field: reading, sending and comparing go by it. The id and the time of the last change need none. */
export type Columns<Row> = {
  readonly [Field in Exclude<keyof Row, 'id' | 'updatedAt'>]-?: Column<Row[Field]> | typeof STAYS_HERE
}

const asItIs = <Value>(value: Value): unknown => value

export const text = (name: string): Column<string | null> => ({ name, receive: str, send: asItIs })

export const textOr = (name: string, otherwise: string): Column<string> => ({
  name,
  receive: (value) => str(value) ?? otherwise,
  send: asItIs,
})

export const requiredText = (name: string): Column<string> => ({
  name,
  receive: (value) => str(value) ?? undefined,
  send: asItIs,
})

export const choice = <Value extends string>(
  name: string,
  allowed: readonly Value[],
  otherwise?: Value,
): Column<Value> => ({ name, receive: (value) => oneOf(value, allowed) ?? otherwise, send: asItIs })

export const flag = (name: string): Column<boolean> => ({ name, receive: (value) => value === true, send: asItIs })

export const decimal = (name: string): Column<number> => ({ name, receive: (value) => num(value) ?? 0, send: asItIs })

export const count = (name: string): Column<number> => ({ name, receive: (value) => int(value) ?? 0, send: int })

export const integer = (name: string): Column<number | null> => ({ name, receive: int, send: int })

export const moment = (name: string): Column<number | null> => ({
  name,
  receive: (value) => ms(value, null),
  send: (value) => (value === null ? null : iso(value)),
})

/** When the row, or what it tells of, began. */
export const beginning = (name: string, sent?: 'once'): Column<number> => ({
  name,
  receive: ms,
  send: iso,
  ...(sent && { sent }),
})

/** Text here, and a structure there. */
export const json = (name: string): Column<string | null> => ({
  name,
  receive: (value) => (value == null ? null : JSON.stringify(value)),
  send: parseJsonOrNull,
})
