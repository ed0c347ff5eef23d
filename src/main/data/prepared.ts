import { type AccountDatabase, getDatabase } from './database.ts'

/** A statement that is built once for each database: for what years of records ask one by one. */
export function prepared<Statement>(build: (database: AccountDatabase) => Statement): () => Statement {
  const statements = new WeakMap<AccountDatabase, Statement>()
  return () => {
    const database = getDatabase()
    const statement = statements.get(database) ?? build(database)
    statements.set(database, statement)
    return statement
  }
}
