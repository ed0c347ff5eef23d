import { Loader } from '@mantine/core'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SettingNote } from './setting-rows.tsx'
import type { useSpeechEngine } from './use-speech-engine.ts'

export const toMegabytes = (bytes: number) => Math.round(bytes / 1_000_000)

interface SpeechModelDownloadProps {
  model: WhisperModelInfo
  engine: ReturnType<typeof useSpeechEngine>
}

/** Says that a speech model is missing and fetches it. */
export function SpeechModelDownload({ model, engine }: SpeechModelDownloadProps) {
  const { t } = useI18n()
  const { download, downloadError, downloadModel } = engine
  const running = download?.id === model.id ? download : null
  return (
    <>
      <SettingNote tone="warning">
        {t('settings.stt.modelNeedsDownload', { name: model.name, size: toMegabytes(model.sizeBytes) })}
      </SettingNote>
      <PhysicalButton
        mt={10}
        busy={running !== null}
        leftSection={running && <Loader size={14} />}
        onClick={() => downloadModel(model.id)}
      >
        {running ? t('settings.stt.downloading', { percent: running.percent }) : t('settings.stt.downloadModel')}
      </PhysicalButton>
      {!running && downloadError?.modelId === model.id && (
        <SettingNote tone="danger">{downloadError.message}</SettingNote>
      )}
    </>
  )
}
