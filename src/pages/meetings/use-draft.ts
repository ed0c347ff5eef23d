import { useState } from 'react'
import { defaultDraftStorage, loadDraft, saveDraft } from './drafts.ts'

/** A field whose unsaved text is there again after another page or a quit, until it is saved or dropped. */
export function useDraft(key: string, saved = '') {
  const [text, setText] = useState(() => loadDraft(defaultDraftStorage(), key) || saved)
  const forget = () => saveDraft(defaultDraftStorage(), key, '')
  const write = (next: string) => {
    setText(next)
    saveDraft(defaultDraftStorage(), key, next === saved ? '' : next)
  }
  return { text, write, forget }
}
