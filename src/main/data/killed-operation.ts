import { registerHooks } from 'node:module'
import Connection from 'better-sqlite3'

/**
 * A process of the killed-process test: runs one operation on a data folder and kills itself after a given
 * number of statements, as a power cut would.
 */
const [folder = '', operation = '', statements = ''] = process.argv.slice(2)

const standIn = new URL('../../../desktop-stand-in/electron.ts', import.meta.url).href
registerHooks({
  resolve: (name, context, next) => (name === 'electron' ? { url: standIn, shortCircuit: true } : next(name, context)),
})
const { app } = await import('electron')
app.setPath('userData', folder)
const { openForUser, openLocal } = await import('./database.ts')

/** Each prepares what isn't to be interrupted and answers the rest. */
const operations: Record<string, () => Promise<() => unknown>> = {
  async open() {
    return () => openForUser('ann')
  },
  async clear() {
    const { deleteHistoryLocally } = await import('../records/history-deletion.ts')
    openLocal()
    return () => deleteHistoryLocally('all')
  },
  async importLocal() {
    const { importLocalModeData } = await import('./local-mode-import.ts')
    openForUser('ann')
    return importLocalModeData
  },
  async importDictionary() {
    const { importDictionary } = await import('../dictionary/dictionary-files.ts')
    openLocal()
    return () => importDictionary({ filePath: `${folder}/users/terms.csv`, format: 'csv' })
  },
}
const run = await operations[operation]?.()
countDown(Number(statements))
await run?.()
process.exit(0)

function countDown(left: number) {
  const counted = <Call extends (...values: never[]) => unknown>(call: Call) =>
    function (this: unknown, ...values: Parameters<Call>) {
      const answer = call.apply(this, values)
      left -= 1
      if (left === 0) process.kill(process.pid, 'SIGKILL')
      return answer
    }
  const prototype = Connection.prototype as unknown as Record<'exec' | 'prepare', (...values: never[]) => unknown>
  const { prepare } = prototype
  prototype.exec = counted(prototype.exec)
  prototype.prepare = function (this: unknown, ...values) {
    const statement = prepare.apply(this, values) as { run: (...values: never[]) => unknown }
    statement.run = counted(statement.run)
    return statement
  }
}
