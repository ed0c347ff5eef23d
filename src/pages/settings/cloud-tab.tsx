import type { CloudSyncState } from '../../shared/cloud/cloud-account.ts'
import { useI18n } from '../texts/i18n.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { KeyringNote } from './keyring-note.tsx'
import { SettingNote } from './setting-note.tsx'
import { SettingRow, SettingsSection, SwitchRow } from './setting-rows.tsx'
import { useCloudAccount } from './use-cloud-account.ts'

export function CloudSyncSection() {
  const { t } = useI18n()
  const account = useCloudAccount()
  const { state, error, info, isBusy } = account
  const signOut = () => (
    <PhysicalButton busy={isBusy} onClick={account.signOut}>
      {t('cloudSync.signOut')}
    </PhysicalButton>
  )
  return (
    <SettingsSection title={t('cloudSync.title')} description={t('cloudSync.description')}>
      {state.authenticated ? (
        <>
          <SettingRow
            label={t('cloudSync.account')}
            description={t('cloudSync.signedInAs', { email: state.userEmail ?? t('cloudSync.noEmail') })}
            control={signOut}
          />
          <StatusRow state={state} isSyncing={isBusy || state.syncing} onSync={account.syncNow} />
          <SwitchRow
            label={t('cloudSync.audio')}
            description={t('cloudSync.audioDesc')}
            checked={account.syncsAudio}
            onChange={account.setSyncsAudio}
          />
        </>
      ) : state.trouble === 'offline' ? (
        <SettingRow label={t('cloudSync.account')} control={signOut} />
      ) : (
        <SettingRow
          label={t('cloudSync.signIn')}
          description={t(state.configured ? 'cloudSync.signInDesc' : 'cloudSync.notConfigured')}
          control={
            state.configured
              ? () => (
                  <>
                    <PhysicalButton tone="accent" busy={isBusy} onClick={() => account.signIn('google')}>
                      Google
                    </PhysicalButton>
                    <PhysicalButton busy={isBusy} onClick={() => account.signIn('github')}>
                      GitHub
                    </PhysicalButton>
                  </>
                )
              : undefined
          }
        />
      )}
      {/* Some desktops ask for the keyring's password then, which whoever never signed in needn't know. */}
      {(state.authenticated || state.trouble === 'offline') && <KeyringNote />}
      {error && <SettingNote tone="danger">{error}</SettingNote>}
      {!error && info && <SettingNote>{info}</SettingNote>}
    </SettingsSection>
  )
}

interface StatusRowProps {
  state: CloudSyncState
  isSyncing: boolean
  onSync: () => void
}

function StatusRow({ state, isSyncing, onSync }: StatusRowProps) {
  const { t, formatDate } = useI18n()
  const { syncing, lastSyncAt, pendingChanges, failedChanges } = state
  const time = lastSyncAt ? formatDate(lastSyncAt, { dateStyle: 'medium', timeStyle: 'short' }) : t('cloudSync.never')
  return (
    <SettingRow
      label={t('cloudSync.status')}
      description={t('cloudSync.lastSync', { time })}
      control={() => (
        <PhysicalButton busy={isSyncing} onClick={onSync}>
          {t(isSyncing ? 'cloudSync.syncing' : 'cloudSync.syncNow')}
        </PhysicalButton>
      )}
    >
      {pendingChanges > 0 && (
        <SettingNote tone="warning">{t('cloudSync.pending', { count: pendingChanges })}</SettingNote>
      )}
      {/* After a sign-in, what was made before is still being looked through. */}
      {!syncing && pendingChanges + failedChanges === 0 && <SettingNote>{t('cloudSync.upToDate')}</SettingNote>}
      {failedChanges > 0 && <SettingNote tone="danger">{t('cloudSync.failed', { count: failedChanges })}</SettingNote>}
    </SettingRow>
  )
}
