import { Progress } from '@mantine/core'
import { IconCopy, IconFileUpload, IconX } from '@tabler/icons-react'
import { type DragEvent, useEffect, useRef, useState } from 'react'
import { errorText } from '../../shared/errors/explain-error.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { FileTranscriptionProgress, FileTranscriptionResult } from '../../shared/meetings/meetings.ts'
import type { Translate } from '../../shared/texts/text-key.ts'
import { formatDurationClockFromMs } from '../../shared/time/duration-clock.ts'
import { answerOf, desktopApi, whenAnswered } from '../desktop-api.ts'
import { useAppNavigation } from '../navigation/navigation.tsx'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { Led } from '../ui/led.tsx'
import { MetalCard } from '../ui/metal-card.tsx'
import { useNotify } from '../ui/notices.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { spokenPercent } from '../ui/spoken-percent.ts'
import { useCopied } from '../ui/use-copied.ts'
import { useTellFailure } from '../ui/use-tell-failure.ts'
import { VisuallyHidden } from '../ui/visually-hidden.tsx'
import {
  classifyStartFailure,
  hasSupportedExtension,
  resolveDroppedFilePath,
  StartRequestTracker,
} from './file-drop-model.ts'
import classes from './file-drop-zone.module.css'

type ZoneState =
  | { name: 'idle' }
  | { name: 'converting' }
  | { name: 'transcribing'; progress: FileTranscriptionProgress }
  | { name: 'completed'; result: FileTranscriptionResult }
  | { name: 'error'; error: unknown }

const unusable = new VyraError(ErrorCode.FileTranscriptionInvalidFormat, 'Not a file that can be transcribed')

/** Who looks at another page when the file is done is told there. */
let isOnScreen = false

/** Takes an audio or video file and shows its way to text. */
export function FileDropZone() {
  const { t } = useI18n()
  const { navigate } = useAppNavigation()
  const notify = useNotify()
  const tellFailure = useTellFailure()
  const [state, setState] = useState<ZoneState>({ name: 'idle' })
  const busy = useRef(false)
  const tracker = useRef(new StartRequestTracker())

  useEffect(() => {
    const { fileTranscription } = desktopApi
    const subscriptions = [
      fileTranscription.onProgress((progress) => setState({ name: 'transcribing', progress })),
      fileTranscription.onComplete((result) => setState({ name: 'completed', result })),
      fileTranscription.onError((error) => setState({ name: 'error', error })),
    ]
    // The job goes on while its user is on another page.
    whenAnswered(fileTranscription.getState(), ({ state: job, progress }) => {
      if (job !== 'converting' && job !== 'transcribing') return
      const running: ZoneState = progress ? { name: 'transcribing', progress } : { name: 'converting' }
      setState((before) => (before.name === 'idle' ? running : before))
    })
    isOnScreen = true
    return () => {
      isOnScreen = false
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [])

  const isWorking = state.name === 'converting' || state.name === 'transcribing'

  /** An empty path lets the main process ask for the file. */
  const start = async (filePath: string) => {
    busy.current = true
    const token = tracker.current.begin()
    setState({ name: 'converting' })
    const answer = await answerOf(desktopApi.fileTranscription.start({ filePath }))
    if (!tracker.current.isCurrent(token)) return
    busy.current = false
    if (answer.success) {
      if (!isOnScreen) tellResult(answer.data)
      return
    }
    const isCancelled = classifyStartFailure(answer.error) === 'cancelled'
    setState(isCancelled ? { name: 'idle' } : { name: 'error', error: answer.error })
    if (!isOnScreen && !isCancelled) tellFailure(answer.error)
  }

  const tellResult = ({ fullText, fileName }: FileTranscriptionResult) =>
    fullText
      ? notify({
          severity: 'success',
          message: `${t('fileTranscription.complete')} (${fileName})`,
          action: { label: t('actions.confirm.open'), onClick: () => navigate('records') },
        })
      : notify({ severity: 'warning', message: t('meetings.failure.nothingSaid', { file: fileName }) })

  const onDrop = (file: File | undefined) => {
    if (!file || isWorking || busy.current) return
    if (!hasSupportedExtension(file.name)) {
      setState({ name: 'error', error: unusable })
      return
    }
    const path = resolveDroppedFilePath(file, desktopApi.fileTranscription.getPathForFile)
    if (path) void start(path)
    else setState({ name: 'error', error: unusable })
  }

  const cancel = async () => {
    tracker.current.invalidate()
    await desktopApi.fileTranscription.cancel().catch(() => undefined)
    busy.current = false
    setState({ name: 'idle' })
  }

  const shown = () => {
    switch (state.name) {
      case 'idle':
        return <IdleZone onDrop={onDrop} onBrowse={() => !busy.current && void start('')} />
      case 'completed':
        return <Completed result={state.result} onClose={() => setState({ name: 'idle' })} />
      case 'error':
        return (
          <MetalCard className={classes.line}>
            <Led color="red" />
            <span className={classes.error}>{errorText(state.error, t)}</span>
            <PhysicalButton size="sm" onClick={() => setState({ name: 'idle' })}>
              {t('fileTranscription.retry')}
            </PhysicalButton>
          </MetalCard>
        )
      default:
        return (
          <Working progress={state.name === 'transcribing' ? state.progress : null} onCancel={() => void cancel()} />
        )
    }
  }
  return (
    <>
      <VisuallyHidden role="status">{spokenState(state, t)}</VisuallyHidden>
      {shown()}
    </>
  )
}

/** For who doesn't see the bar. */
function spokenState(state: ZoneState, t: Translate): string {
  if (state.name === 'converting') return t('fileTranscription.converting')
  if (state.name === 'transcribing') {
    return `${t('fileTranscription.processing')} ${spokenPercent(state.progress.percent)}%`
  }
  if (state.name === 'error') return errorText(state.error, t)
  if (state.name !== 'completed') return ''
  const { fullText, fileName } = state.result
  return fullText
    ? t('common.labelled', { label: t('fileTranscription.complete'), value: fullText })
    : t('meetings.failure.nothingSaid', { file: fileName })
}

function IdleZone({ onDrop, onBrowse }: { onDrop: (file: File | undefined) => void; onBrowse: () => void }) {
  const { t } = useI18n()
  const [dragging, setDragging] = useState(false)
  const mark = (value: boolean) => (event: DragEvent) => {
    event.preventDefault()
    setDragging(value)
  }
  return (
    <button
      type="button"
      className={classes.idle}
      data-dragging={dragging || undefined}
      onClick={onBrowse}
      onDragOver={mark(true)}
      onDragLeave={mark(false)}
      onDrop={(event) => {
        mark(false)(event)
        onDrop(event.dataTransfer.files[0])
      }}
    >
      <IconFileUpload size={24} aria-hidden="true" />
      <PhosphorText variant="body" style={{ color: 'var(--vy-text-primary)' }}>
        {t('fileTranscription.dropZone')}
      </PhosphorText>
      <PhosphorText variant="small">{t('fileTranscription.dropZoneHint')}</PhosphorText>
    </button>
  )
}

function Working({ progress, onCancel }: { progress: FileTranscriptionProgress | null; onCancel: () => void }) {
  const { t } = useI18n()
  return (
    <MetalCard>
      <div className={classes.line}>
        <Led color="amber" pulse />
        <span className={classes.grow}>
          {t(progress ? 'fileTranscription.processing' : 'fileTranscription.converting')}
        </span>
        <PhysicalButton size="sm" onClick={onCancel}>
          {t('fileTranscription.cancel')}
        </PhysicalButton>
      </div>
      {progress && (
        <>
          <Progress value={progress.percent} size={6} mt={16} aria-label={t('fileTranscription.processing')} />
          <PhosphorText variant="small" component="p" style={{ marginTop: 8 }}>
            {t('fileTranscription.progress', { current: progress.currentChunk, total: progress.totalChunks })}
          </PhosphorText>
          {progress.currentText && <p className={classes.preview}>{progress.currentText.slice(0, 100)}...</p>}
        </>
      )}
    </MetalCard>
  )
}

function Completed({ result, onClose }: { result: FileTranscriptionResult; onClose: () => void }) {
  const { t } = useI18n()
  const { copied, copy } = useCopied()
  if (!result.fullText) {
    return (
      <MetalCard className={classes.line}>
        <Led color="amber" />
        <span className={classes.grow}>{t('meetings.failure.nothingSaid', { file: result.fileName })}</span>
        <IconButton label={t('common.close')} onClick={onClose}>
          <IconX size={16} />
        </IconButton>
      </MetalCard>
    )
  }
  return (
    <MetalCard>
      <div className={classes.line}>
        <Led color="green" />
        <span className={classes.grow}>
          {t('fileTranscription.complete')} ({result.fileName})
        </span>
        <IconButton
          label={t('fileTranscription.copyAll')}
          hint={copied ? t('popup.copied') : undefined}
          onClick={() => copy(result.fullText)}
        >
          <IconCopy size={16} color={copied ? 'var(--vy-accent-main)' : undefined} />
        </IconButton>
        <IconButton label={t('common.close')} onClick={onClose}>
          <IconX size={16} />
        </IconButton>
      </div>
      <MetalCard inset className={classes.result}>
        {result.fullText}
      </MetalCard>
      <PhosphorText variant="small" component="p" style={{ marginTop: 8 }}>
        {t('fileTranscription.took', {
          sound: formatDurationClockFromMs(result.totalDurationSec * 1000),
          work: formatDurationClockFromMs(result.processingTimeMs),
        })}
      </PhosphorText>
    </MetalCard>
  )
}
