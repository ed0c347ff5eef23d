import { Group, Modal, TextInput } from '@mantine/core'
import { type FormEvent, useState } from 'react'
import { DICTIONARY_LIMITS } from '../../shared/dictionary/policy.ts'
import type { DictionaryEntry } from '../../shared/dictionary/types.ts'
import { ErrorCode } from '../../shared/error-codes.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import classes from '../tools/tools.module.css'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { useFocusBefore } from '../ui/use-focus-return.ts'

const SAVE_ERRORS: Record<number, string> = {
  [ErrorCode.DictionaryDuplicate]: 'duplicate',
  [ErrorCode.DictionaryNotFound]: 'notFound',
  [ErrorCode.DictionaryImportInvalidFormat]: 'validation',
}

function dictionarySaveErrorKey(code: number | undefined): string {
  return `mobile.dictionary.error.${SAVE_ERRORS[code ?? 0] ?? 'server'}`
}

interface DictionaryDialogProps {
  /** The term to change; without one, a new term is added. */
  entry: DictionaryEntry | null
  onClose: () => void
  onSaved: () => void
}

export function DictionaryDialog({ entry, onClose, onSaved }: DictionaryDialogProps) {
  const { t } = useI18n()
  const [word, setWord] = useState(entry?.word ?? '')
  const [pronunciation, setPronunciation] = useState(entry?.pronunciation ?? '')
  const [error, setError] = useState<string | null>(null)
  const { isBusy, exclusively } = useExclusive()
  useFocusBefore()

  const save = async () => {
    const trimmed = { word: word.trim(), pronunciation: pronunciation.trim() }
    if (!trimmed.word) return
    setError(null)
    const answer = await (entry
      ? desktopApi.dictionary.update({
          id: entry.id,
          word: trimmed.word,
          pronunciation: trimmed.pronunciation || null,
        })
      : desktopApi.dictionary.add({
          word: trimmed.word,
          ...(trimmed.pronunciation && { pronunciation: trimmed.pronunciation }),
        })
    ).catch(() => null)
    if (answer?.success) onSaved()
    else setError(t(dictionarySaveErrorKey(answer?.error.code)))
  }
  const onSubmit = (event: FormEvent) => {
    event.preventDefault()
    void exclusively(save)
  }

  return (
    <Modal
      opened
      onClose={onClose}
      centered
      title={t(entry ? 'dictionary.editTitle' : 'dictionary.addTitle')}
      closeButtonProps={{ 'aria-label': t('common.close') }}
    >
      <form onSubmit={onSubmit} className={classes.dialogFields}>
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
        {error && (
          <p role="alert" className={classes.formError}>
            {error}
          </p>
        )}
        <Group justify="flex-end" gap={8} mt={8}>
          <PhysicalButton onClick={onClose}>{t('common.cancel')}</PhysicalButton>
          <PhysicalButton type="submit" tone="accent" busy={isBusy} disabled={!word.trim()}>
            {t(isBusy ? 'common.saving' : 'common.save')}
          </PhysicalButton>
        </Group>
      </form>
    </Modal>
  )
}
