import type { LlmModelInfo, LlmServerStartResult, LlmServerStatus } from '../../shared/language/types.ts'
import { writesText } from '../../shared/language/writing-models.ts'
import { CONFIG_DEFAULTS, type ConfigValues } from '../../shared/settings/config.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { desktopApi } from '../desktop-api.ts'
import type { ModelServer } from '../language/use-model-server.ts'
import { openModelGuide } from '../navigation/window-events.ts'
import { unitText } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { Led } from '../ui/led.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SettingNote } from './setting-note.tsx'
import { RowSelect, RowText, SettingRow } from './setting-rows.tsx'
import classes from './settings.module.css'
import type { UpdateConfig } from './use-settings-data.ts'

const RECOMMENDED_OLLAMA_MODEL = CONFIG_DEFAULTS.llmModelId
const FALLBACK_OLLAMA_MODELS = ['llama3.2:3b', 'qwen2.5:3b']

const START_FEEDBACK: Record<LlmServerStartResult, TextKey> = {
  running: 'settings.llm.feedback.running',
  starting: 'settings.llm.feedback.started',
  'not-installed': 'settings.llm.feedback.notInstalled',
  failed: 'settings.llm.feedback.failed',
}

type OllamaStatusSummary =
  | { kind: 'checking' | 'offline' }
  | { kind: 'connected'; count: number }
  | { kind: 'connectedVersion'; count: number; version: string }

function resolveOllamaStatusSummary(status: LlmServerStatus | null, count: number): OllamaStatusSummary {
  if (!status) return { kind: 'checking' }
  if (status.connectionState === 'disconnected') return { kind: 'offline' }
  const version = status.serverVersion
  return version ? { kind: 'connectedVersion', version, count } : { kind: 'connected', count }
}

function resolveActiveOllamaModel(configured: string | undefined): string {
  return configured?.trim() ? configured : RECOMMENDED_OLLAMA_MODEL
}

/** The one that is set as well: it may have been deleted. */
function listUninstalledFallbackModels(active: string, installed: readonly Pick<LlmModelInfo, 'name'>[]): string[] {
  const offered =
    installed.length === 0 ? [RECOMMENDED_OLLAMA_MODEL, ...FALLBACK_OLLAMA_MODELS] : FALLBACK_OLLAMA_MODELS
  return [...new Set([active, ...offered])].filter((model) => !installed.some(({ name }) => name === model))
}

function formatModelSizeGb(bytes: number): number {
  return Number.isFinite(bytes) && bytes > 0 ? Math.round((bytes / 1_073_741_824) * 10) / 10 : 0
}

interface LocalModelRowsProps {
  config: ConfigValues
  server: ModelServer
  onUpdateConfig: UpdateConfig
}

export function LocalModelRows({ config, server, onUpdateConfig }: LocalModelRowsProps) {
  const { t, locale } = useI18n()
  const { status, models, startResult } = server
  const summary = resolveOllamaStatusSummary(status, models.length)
  const isConnected = 'count' in summary
  const statusText = {
    checking: () => t('settings.llm.ollamaChecking'),
    offline: () => t('settings.llm.ollamaOffline'),
    connected: () => t('settings.llm.ollamaConnected', { ...summary }),
    connectedVersion: () => t('settings.llm.ollamaConnectedVersion', { ...summary }),
  }[summary.kind]()
  const configured = resolveActiveOllamaModel(config.llmModelId)
  const isMissing = models.length > 0 && !models.some(({ name }) => name === configured)
  // In place of the recommended one, one that is installed does the work.
  const activeModel = isMissing && configured === RECOMMENDED_OLLAMA_MODEL ? server.activeModel : configured
  const isChoice = ({ name }: LlmModelInfo) => name === activeModel || writesText(name)
  const chooseModel = (modelId: string) => {
    onUpdateConfig('llmModelId', modelId)
    desktopApi.llm.setModel({ modelId }).catch(() => undefined)
  }
  return (
    <>
      <SettingRow
        label={t('settings.llm.ollamaStatus')}
        description={
          <span role="status" className={classes.statusLine}>
            {status && <Led color={isConnected ? 'green' : 'red'} size={7} />}
            {statusText}
          </span>
        }
        control={() => (
          <>
            {status && !isConnected && (
              <PhysicalButton busy={server.isStarting} onClick={server.start}>
                {t(server.isStarting ? 'settings.llm.startingOllama' : 'settings.llm.startOllama')}
              </PhysicalButton>
            )}
            <PhysicalButton busy={server.isChecking} onClick={server.refresh}>
              {t('settings.llm.checkConnection')}
            </PhysicalButton>
          </>
        )}
      >
        {startResult && (
          <SettingNote tone={startResult === 'running' || startResult === 'starting' ? 'normal' : 'danger'}>
            {t(START_FEEDBACK[startResult])}
          </SettingNote>
        )}
      </SettingRow>
      <SettingRow
        label={t('settings.llm.guide')}
        description={t('settings.llm.guide.desc')}
        control={() => <PhysicalButton onClick={openModelGuide}>{t('settings.llm.openGuide')}</PhysicalButton>}
      />
      <SettingRow
        label={t('settings.llm.activeModel')}
        description={t('settings.llm.activeModel.desc')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            value={activeModel}
            data={[
              ...models.filter(isChoice).map(({ name, sizeBytes }) => ({
                value: name,
                label: `${name} · ${unitText(formatModelSizeGb(sizeBytes), 'gigabyte', locale)}`,
              })),
              ...listUninstalledFallbackModels(activeModel, models).map((name) => ({
                value: name,
                label: t(
                  `settings.llm.${name === RECOMMENDED_OLLAMA_MODEL ? 'modelRecommended' : 'modelNotInstalled'}`,
                  {
                    name,
                  },
                ),
              })),
            ]}
            onChange={chooseModel}
          />
        )}
      />
      <SettingRow
        label={t('settings.ollamaUrl')}
        description={t('settings.llm.serverUrl.desc')}
        control={(labelId) => (
          <RowText
            labelId={labelId}
            value={config.ollamaServerUrl}
            onChange={(value) => onUpdateConfig('ollamaServerUrl', value)}
            onBlur={server.refresh}
          />
        )}
      />
    </>
  )
}
