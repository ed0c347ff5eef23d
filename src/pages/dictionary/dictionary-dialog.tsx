import { TextInput } from '@mantine/core'
import { useState } from 'react'
import { DICTIONARY_LIMITS } from '../../shared/dictionary/policy.ts'
import type { DictionaryEntry } from '../../shared/dictionary/types.ts'
import { ErrorCode } from '../../shared/error-codes.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import type { TextKey, Translate } from '../../shared/texts/text-key.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { EditDialog } from '../tools/edit-dialog.tsx'

const SAVE_ERRORS: Record<number, TextKey> = {
  [ErrorCode.DictionaryDuplicate]: 'mobile.dictionary.error.duplicate',
  [ErrorCode.DictionaryImportInvalidFormat]: 'mobile.dictionary.error.validation',
}

function saveErrorText(error: Failure, t: Translate): string {
  const key = SAVE_ERRORS[error.code ?? 0]
  return key ? t(key) : errorText(error, t)
}

interface DictionaryDialogProps {
  /** The term to change; without one, a new term is added. */
  entry: DictionaryEntry | null
  onClose: () => void
  onSaved: () => void
}

export function DictionaryDialog({ entry, onClose, onSaved }: DictionaryDialogProps) {
  const { t } = useI18n()
  const [opened] = useState({ word: entry?.word ?? '', pronunciation: entry?.pronunciation ?? '' })
  const [word, setWord] = useState(opened.word)
  const [pronunciation, setPronunciation] = useState(opened.pronunciation)
  const [error, setError] = useState<string | null>(null)

  const save = async () => {
    const trimmed = { word: word.trim(), pronunciation: pronunciation.trim() }
    if (!trimmed.word) return
    setError(null)
    const add = () =>
      answerOf(
        desktopApi.dictionary.add({
          word: trimmed.word,
          ...(trimmed.pronunciation && { pronunciation: trimmed.pronunciation }),
        }),
      )
    const change = ({ id }: DictionaryEntry) =>
      answerOf(
        desktopApi.dictionary.update({
          id,
          // The rest stays as another device may have made it meanwhile.
          ...(word !== opened.word && { word: trimmed.word }),
          ...(pronunciation !== opened.pronunciation && { pronunciation: trimmed.pronunciation || null }),
        }),
      )
    let answer = await (entry ? change(entry) : add())
    // Another device has deleted it since the dialog was opened.
    if (!answer.success && answer.error.code === ErrorCode.DictionaryNotFound) answer = await add()
    if (answer.success) onSaved()
    else setError(saveErrorText(answer.error, t))
  }

  return (
    <EditDialog
      title={t(entry ? 'dictionary.editTitle' : 'dictionary.addTitle')}
      canSave={word.trim() !== ''}
      error={error}
      save={save}
      onClose={onClose}
    >
      <TextInput
        data-autofocus
        label={t('dictionary.word')}
        maxLength={DICTIONARY_LIMITS.word}
        value={word}
        error={error !== null}
        onChange={(event) => {
          setWord(event.currentTarget.value)
          setError(null)
        }}
      />
      <TextInput
        label={t('dictionary.pronunciation')}
        description={t('tools.dictionary.pronunciationHelp')}
        inputWrapperOrder={['label', 'input', 'description']}
        maxLength={DICTIONARY_LIMITS.pronunciation}
        value={pronunciation}
        onChange={(event) => setPronunciation(event.currentTarget.value)}
      />
    </EditDialog>
  )
}
