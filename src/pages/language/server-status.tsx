import type { ReactNode } from 'react'
import type { LlmServerStartResult } from '../../shared/language/types.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { useI18n } from '../texts/i18n.tsx'
import { Led } from '../ui/led.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import classes from './model-guide.module.css'
import type { ModelServer } from './use-model-server.ts'

const START_TEXTS: Record<LlmServerStartResult, TextKey> = {
  running: 'ollamaGuide.start.running',
  starting: 'ollamaGuide.start.starting',
  'not-installed': 'ollamaGuide.start.notInstalled',
  failed: 'ollamaGuide.start.failed',
}

/** Whether the model server answers, and the buttons that may change that. */
export function ServerStatus({ server, detail }: { server: ModelServer; detail: ReactNode }) {
  const { t } = useI18n()
  const { isConnected, isChecking, isStarting, startResult, status } = server
  const version = status?.serverVersion
  const connected = version ? t('ollamaGuide.status.connectedVersion', { version }) : t('ollamaGuide.status.connected')
  return (
    <>
      <div className={classes.server}>
        <Led color={isConnected ? 'green' : 'orange'} pulse={isChecking} />
        <div role="status" className={classes.serverText}>
          <strong>{isConnected ? connected : t('ollamaGuide.status.disconnected')}</strong>
          <span>{detail}</span>
        </div>
        {!isConnected && (
          <PhysicalButton size="sm" busy={isStarting} onClick={server.start}>
            {t(isStarting ? 'ollamaGuide.starting' : 'ollamaGuide.start')}
          </PhysicalButton>
        )}
        <PhysicalButton size="sm" busy={isChecking} onClick={server.refresh}>
          {t('ollamaGuide.recheck')}
        </PhysicalButton>
      </div>
      {startResult && (
        <p role="status" className={classes.note}>
          {t(START_TEXTS[startResult])}
        </p>
      )}
    </>
  )
}
