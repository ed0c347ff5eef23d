import type Connection from 'better-sqlite3'

type Execute = (...values: unknown[]) => unknown

/** Has whatever a connection prepares from now on run through `around`. */
export function aroundStatements(
  connection: Connection.Database,
  around: (execute: Execute, statement: Connection.Statement) => Execute,
): void {
  const prepare = connection.prepare.bind(connection)
  connection.prepare = ((source: string) => {
    const statement = prepare(source)
    for (const name of ['run', 'get', 'all'] as const) {
      const value = around(statement[name].bind(statement) as Execute, statement)
      Object.defineProperty(statement, name, { value, configurable: true })
    }
    return statement
  }) as typeof connection.prepare
}
