import { eq } from 'drizzle-orm'
import { expect, test } from 'vitest'
import { getDatabase } from './database.ts'
import { clearSearchedTable, hasAllFtsTables } from './search-index.ts'
import { history } from './tables.ts'
import { dataFolderPerTest } from './test-folder.ts'

dataFolderPerTest()

const client = () => getDatabase().$client
const indexed = () =>
  client().prepare("SELECT row_id || ':' || search_text FROM history_fts ORDER BY row_id").pluck().all()
const add = (...ids: string[]) => {
  for (const id of ids) {
    client().exec(
      `INSERT INTO history (id, original_text, duration, created_at, updated_at) VALUES ('${id}', '${id}', 1, 1, 1)`,
    )
  }
}

test('search entries follow their rows', () => {
  add('a', 'b', 'c', 'd')
  client().exec("DELETE FROM history WHERE id = 'a'")
  add('e', 'f')
  client().exec(`UPDATE history SET title = 'T' WHERE id IN ('b', 'e'); UPDATE history SET is_favorite = 1;
    DELETE FROM history WHERE id = 'c'`)
  expect(indexed()).toEqual(['b:T\nb\n\n', 'd:\nd\n\n', 'e:T\ne\n\n', 'f:\nf\n\n'])

  expect(client().transaction(() => clearSearchedTable(client(), 'history'))()).toBe(4)
  add('g')
  expect(indexed()).toEqual(['g:\ng\n\n'])
  expect(hasAllFtsTables(client())).toBe(true)
})

test('a damaged search table is made anew by the first change that meets it, which is kept', () => {
  add('a', 'b')
  client().unsafeMode(true)
  client().exec("UPDATE history_fts_data SET block = X'b17123e3ccfebe43f5d4a790f2851e5d8be4f943' WHERE id = 10")
  const rename = getDatabase().update(history).set({ title: 'T' }).where(eq(history.id, 'b'))
  getDatabase().transaction(() => rename.run())
  add('c')
  expect(indexed()).toEqual(['a:\na\n\n', 'b:T\nb\n\n', 'c:\nc\n\n'])
})
