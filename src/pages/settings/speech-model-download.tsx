import { Group, Loader } from '@mantine/core'
import { useRef } from 'react'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { spokenPercent } from '../ui/spoken-percent.ts'
import { SettingNote } from './setting-note.tsx'
import { isImprovement } from './use-better-speech-model.ts'
import type { useSpeechEngine } from './use-speech-engine.ts'

export const toMegabytes = (bytes: number) => Math.round(bytes / 1_000_000)

interface SpeechModelDownloadProps {
  model: WhisperModelInfo
  engine: ReturnType<typeof useSpeechEngine>
  /** The one that comes with the program listens meanwhile. */
  hears?: boolean
}

/** Says that a speech model is missing and fetches it. */
export function SpeechModelDownload({ model, engine, hears = false }: SpeechModelDownloadProps) {
  const { t, locale } = useI18n()
  const button = useRef<HTMLButtonElement>(null)
  const { download, downloadError, downloadModel } = engine
  const whileHearing = isImprovement(model) ? 'settings.stt.betterModel' : 'settings.stt.modelNotNeeded'
  const noteKey = hears ? whileHearing : 'settings.stt.modelNeedsDownload'
  const running = download?.id === model.id ? download : null
  const cancel = () => {
    // This button goes with the download.
    button.current?.focus()
    void desktopApi.stt.cancelDownload()
  }
  return (
    <>
      <SettingNote tone={hears ? undefined : 'warning'}>
        {t(noteKey, { name: model.name, size: toMegabytes(model.sizeBytes).toLocaleString(locale) })}
      </SettingNote>
      <Group gap={8} mt={10}>
        <PhysicalButton
          ref={button}
          busy={running !== null}
          aria-label={running ? t('settings.stt.downloading', { percent: spokenPercent(running.percent) }) : undefined}
          leftSection={running && <Loader size={14} />}
          onClick={() => downloadModel(model.id)}
        >
          {running ? t('settings.stt.downloading', { percent: running.percent }) : t('settings.stt.downloadModel')}
        </PhysicalButton>
        {running && (
          <PhysicalButton tone="ghost" onClick={cancel}>
            {t('common.cancel')}
          </PhysicalButton>
        )}
      </Group>
      {!running && downloadError?.modelId === model.id && (
        <SettingNote tone="danger">{downloadError.message}</SettingNote>
      )}
    </>
  )
}
