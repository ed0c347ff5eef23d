import { useEffect, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useSnapshot } from '../observable.ts'
import { type RecordsSource, sourceKey } from './records-filter.ts'
import { RecordsListStore, type RecordsPort } from './records-list-store.ts'

const shellRecordsPort: RecordsPort = {
  async fetchPage(source, page, pageSize) {
    const answer = await {
      all: () => desktopApi.history.getAll({ page, pageSize, sortOrder: 'desc' }),
      search: () => desktopApi.history.search({ query: source.kind === 'search' ? source.query : '', page, pageSize }),
      tag: () => desktopApi.memo.searchByTag({ tag: source.kind === 'tag' ? source.tag : '', page, pageSize }),
    }[source.kind]()
    return answer.success ? answer.data : null
  },
  async fetchById(id) {
    const answer = await desktopApi.history.getById({ id })
    return answer.success ? (answer.data ?? null) : null
  },
}

export function useRecordsList(source: RecordsSource) {
  const [list] = useState(() => new RecordsListStore(shellRecordsPort))
  const key = sourceKey(source)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a source built anew is the same source
  useEffect(() => void list.setSource(source), [list, key])
  return { state: useSnapshot(list), list }
}
