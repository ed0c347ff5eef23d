import type { ConfigValues } from '../../shared/settings/config.ts'
import { desktopApi } from '../desktop-api.ts'
import type { ModelServer } from '../language/use-model-server.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { LocalModelRows } from './local-model-rows.tsx'
import { RowSelect, RowText, SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import type { UpdateConfig } from './use-settings-data.ts'

const ACTIONS: readonly ConfigValues['defaultLLMAction'][] = [
  'none',
  'refine',
  'translate',
  'summarize',
  'grammar',
  'custom',
]

/** Stored by their English names, which the prompts use as they are. */
const TARGET_LANGUAGES = {
  English: 'en',
  Korean: 'ko',
  Japanese: 'ja',
  'Chinese (Simplified)': 'zhCN',
  'Chinese (Traditional)': 'zhTW',
  Spanish: 'es',
  French: 'fr',
  German: 'de',
  Portuguese: 'pt',
  Vietnamese: 'vi',
  Indonesian: 'id',
  Arabic: 'ar',
} as const

interface LlmSettingsTabProps {
  config: ConfigValues
  server: ModelServer
  onUpdateConfig: UpdateConfig
}

export function LlmSettingsTab({ config, server, onUpdateConfig }: LlmSettingsTabProps) {
  const { t } = useI18n()
  const backend = config.llmBackend
  const chooseBackend = (value: 'local' | 'online') => {
    onUpdateConfig('llmBackend', value)
    onUpdateConfig('appUsageMode', value)
  }
  return (
    <>
      <SettingsSection title={t('settings.llm.engineSection')}>
        <SettingRow
          label={t('settings.llm.engine')}
          description={t('settings.llm.engine.desc')}
          control={(labelId) => (
            <RowSelect
              labelId={labelId}
              value={backend}
              data={(['local', 'online'] as const).map((value) => ({
                value,
                label: t(`settings.llm.engine.${value}`),
              }))}
              onChange={(value) => chooseBackend(value as 'local' | 'online')}
            />
          )}
        />
        {backend === 'online' ? (
          <OnlineRows config={config} onUpdateConfig={onUpdateConfig} />
        ) : (
          <LocalModelRows config={config} server={server} onUpdateConfig={onUpdateConfig} />
        )}
      </SettingsSection>
      <PostProcessing config={config} onUpdateConfig={onUpdateConfig} />
    </>
  )
}

function OnlineRows({ config, onUpdateConfig }: Omit<LlmSettingsTabProps, 'server'>) {
  const { t } = useI18n()
  const signOut = () => {
    onUpdateConfig('authToken', null)
    onUpdateConfig('userEmail', null)
  }
  const account = () => {
    if (!config.authToken) return t('settings.llm.accountSignedOut')
    return config.userEmail
      ? t('settings.llm.accountSignedIn', { email: config.userEmail })
      : t('settings.llm.accountSignedInNoEmail')
  }
  return (
    <>
      <SettingRow
        label={t('settings.llm.onlineUrl')}
        control={(labelId) => (
          <RowText
            labelId={labelId}
            value={config.onlineApiUrl}
            placeholder="http://127.0.0.1:5000"
            onChange={(value) => onUpdateConfig('onlineApiUrl', value)}
          />
        )}
      />
      <SettingRow
        label={t('settings.llm.account')}
        description={account()}
        control={() => config.authToken && <PhysicalButton onClick={signOut}>{t('cloudSync.signOut')}</PhysicalButton>}
      />
    </>
  )
}

function PostProcessing({ config, onUpdateConfig }: Omit<LlmSettingsTabProps, 'server'>) {
  const { t } = useI18n()
  return (
    <SettingsSection title={t('settings.postProcess')}>
      <SettingRow
        label={t('settings.defaultAction')}
        description={t('settings.actionHint')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            value={config.defaultLLMAction}
            data={ACTIONS.map((value) => ({ value, label: t(`settings.action.${value}`) }))}
            onChange={(value) => onUpdateConfig('defaultLLMAction', value as ConfigValues['defaultLLMAction'])}
          />
        )}
      />
      <SettingRow
        label={t('settings.targetLanguage')}
        description={t('settings.targetLanguage.desc')}
        control={(labelId) => (
          <RowSelect
            labelId={labelId}
            value={config.targetLanguage}
            data={Object.entries(TARGET_LANGUAGES).map(([value, key]) => ({
              value,
              label: t(`settings.targetLanguage.${key}`),
            }))}
            onChange={(value) => onUpdateConfig('targetLanguage', value)}
          />
        )}
      />
      <SwitchRow
        label={t('settings.zaredCommands')}
        description={t('settings.zaredCommands.desc')}
        checked={config.zaredCommandsEnabled}
        onChange={(enabled) => {
          onUpdateConfig('zaredCommandsEnabled', enabled)
          desktopApi.zaredCommand.setEnabled({ enabled }).catch(() => undefined)
        }}
      />
      <SwitchRow
        label={t('settings.screenContext')}
        description={t('settings.screenContext.desc')}
        checked={config.screenContextEnabled}
        onChange={(enabled) => {
          onUpdateConfig('screenContextEnabled', enabled)
          desktopApi.context.setEnabled({ enabled }).catch(() => undefined)
        }}
      />
    </SettingsSection>
  )
}
