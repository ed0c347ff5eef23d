import { useDeferredValue, useId, useMemo } from 'react'
import {
  findActionSpec,
  KEYBINDING_ACTIONS,
  type KeyBindingActionGroup,
  type KeyBindingMap,
} from '../../shared/keys/actions.ts'
import type { ConfigValues } from '../../shared/settings/config.ts'
import { LOCALE_META, type LocaleCode } from '../../shared/texts/lookup.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { auditKeyBindingMap, type KeyBindingIssue } from '../keys/audit.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { KeyBindingField } from './key-binding-field.tsx'
import { RowSelect, RowSwitch, SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import classes from './settings.module.css'
import type { UpdateConfig } from './use-settings-data.ts'

const ACTION_GROUPS: readonly [KeyBindingActionGroup, TextKey][] = [
  ['zared', 'keybinding.ui.sectionZared'],
  ['window', 'keybinding.ui.sectionWindow'],
  ['input', 'keybinding.ui.sectionInput'],
]

const THEMES = {
  auto: 'system',
  light: 'light',
  dark: 'dark',
  nord: 'nord',
  solarized: 'solarized',
  catppuccin: 'catppuccin',
  dracula: 'dracula',
} as const

const GROUPS_AT_FIRST = 2

/** Desktops on Linux keep their own lists of what starts at login, which the shell doesn't write. */
const canLaunchAtLogin = window.desktopApi?.platform !== 'linux'

interface GeneralSettingsTabProps {
  config: ConfigValues
  /** Null until the map has arrived. */
  bindings: KeyBindingMap | null
  hasTray: boolean
  canReadScreen: boolean
  keybindingEnabled: boolean
  onToggleKeybinding: (enabled: boolean) => void
  onLanguageChange: (locale: LocaleCode) => void
  onUpdateConfig: UpdateConfig
}

export function GeneralSettingsTab(props: GeneralSettingsTabProps) {
  const { config, bindings, hasTray, canReadScreen, keybindingEnabled } = props
  const { onToggleKeybinding, onLanguageChange, onUpdateConfig } = props
  const { t, locale } = useI18n()
  const switchLabelId = useId()
  const issues = useMemo(() => (bindings ? auditKeyBindingMap(bindings) : []), [bindings])

  // What no common screen shows at first comes a moment later, as the click shouldn't wait for it.
  const isWhole = useDeferredValue(true, false)
  const groups = isWhole ? ACTION_GROUPS : ACTION_GROUPS.slice(0, GROUPS_AT_FIRST)

  return (
    <>
      <SettingsSection
        title={t('settings.shortcuts')}
        description={<BindingAudit issues={issues} />}
        action={
          <span className={classes.switchWithText}>
            <span id={switchLabelId}>{t('keybinding.ui.globalEnabled')}</span>
            <RowSwitch labelId={switchLabelId} checked={keybindingEnabled} onChange={onToggleKeybinding} />
          </span>
        }
      >
        {groups.map(([group, label]) => {
          const actions = KEYBINDING_ACTIONS.filter(
            (action) => action.group === group && (action.id !== 'screen-ocr' || canReadScreen),
          )
          if (actions.length === 0) return null
          return (
            <div key={group} className={classes.shortcuts}>
              <PhosphorText variant="label" component="h4" className={classes.groupHead}>
                {t(label)}
              </PhosphorText>
              {actions.map(({ id }) => (
                <KeyBindingField key={id} actionId={id} bindings={bindings?.[id] ?? null} />
              ))}
            </div>
          )
        })}
      </SettingsSection>
      {isWhole && (
        <>
          <SettingsSection title={t('settings.interface')}>
            <SettingRow
              label={t('settings.theme')}
              control={(labelId) => (
                <RowSelect
                  labelId={labelId}
                  value={config.theme}
                  data={Object.entries(THEMES).map(([value, key]) => ({ value, label: t(`settings.theme.${key}`) }))}
                  onChange={(theme) => onUpdateConfig('theme', theme)}
                />
              )}
            />
            <SettingRow
              label={t('settings.language')}
              control={(labelId) => (
                <RowSelect
                  labelId={labelId}
                  value={locale}
                  data={LOCALE_META.map(({ code, nativeName }) => ({ value: code, label: nativeName }))}
                  onChange={(code) => onLanguageChange(code as LocaleCode)}
                />
              )}
            />
          </SettingsSection>
          <SettingsSection title={t('settings.appBehavior')}>
            <SwitchRow
              label={t(hasTray ? 'settings.closeToTray' : 'settings.closeToTray.withoutTray')}
              description={t('settings.closeToTray.desc')}
              checked={config.closeToTray}
              onChange={(value) => onUpdateConfig('closeToTray', value)}
            />
            {canLaunchAtLogin && (
              <SwitchRow
                label={t('settings.autoLaunch')}
                description={t('settings.autoLaunch.desc')}
                checked={config.autoLaunch}
                onChange={(value) => onUpdateConfig('autoLaunch', value)}
              />
            )}
            <SwitchRow
              label={t('settings.autoInsert')}
              description={t('settings.autoInsert.desc')}
              checked={config.autoInsert}
              onChange={(value) => onUpdateConfig('autoInsert', value)}
            />
            <SwitchRow
              label={t('settings.soundEffects')}
              description={t('settings.soundEffects.desc')}
              checked={config.soundEnabled}
              onChange={(value) => onUpdateConfig('soundEnabled', value)}
            />
          </SettingsSection>
        </>
      )}
    </>
  )
}

const SHOWN_ISSUES = 3

function BindingAudit({ issues }: { issues: readonly KeyBindingIssue[] }) {
  const { t } = useI18n()
  const nameOf = (id: string) => {
    const spec = findActionSpec(id)
    return spec ? t(spec.labelKey) : id
  }
  const describe = ({ kind, actionId, reasonKey, conflictActionIds }: KeyBindingIssue) =>
    kind === 'invalid'
      ? t('keybinding.ui.auditInvalid', {
          action: nameOf(actionId),
          reason: t(reasonKey ?? 'keybinding.ui.auditUnknown'),
        })
      : t('keybinding.ui.auditConflict', {
          action: nameOf(actionId),
          conflicts: conflictActionIds.map(nameOf).join(', '),
        })
  return (
    <div aria-live="polite">
      {issues.length === 0 ? (
        t('keybinding.ui.auditClear')
      ) : (
        <>
          <span style={{ color: 'var(--vy-status-warning)' }}>
            {t('keybinding.ui.auditIssues', { count: issues.length })}
          </span>
          {issues.slice(0, SHOWN_ISSUES).map((issue) => (
            <div key={`${issue.actionId}:${issue.bindingIndex}:${issue.kind}`}>{describe(issue)}</div>
          ))}
        </>
      )}
    </div>
  )
}
