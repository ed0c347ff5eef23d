import { useEffect, useState } from 'react'
import type { CloudSyncState } from '../../shared/cloud/cloud-account.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import type { SettingsTabId } from '../navigation/routes.ts'
import { useI18n } from '../texts/i18n.tsx'
import { InNoticeStack, NoticeBar } from '../ui/notices.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'

/** Who was signed out without asking for it misses all of the account's records, and has to know why. */
export function AccountAlert({ onOpenSettings }: { onOpenSettings: (tab: SettingsTabId) => void }) {
  const { t } = useI18n()
  const [trouble, setTrouble] = useState<CloudSyncState['trouble']>(null)
  useEffect(() => {
    const look = () => whenAnswered(desktopApi.cloudSync.getState(), (state) => setTrouble(state.trouble))
    look()
    return desktopApi.cloudSync.onAuthChanged(look)
  }, [])

  // Without a connection the account's records are there.
  if (!trouble || trouble === 'offline') return null
  const close = () => setTrouble(null)
  return (
    <InNoticeStack>
      <NoticeBar severity="warning" onClose={close}>
        {errorText({ reason: { key: `cloudSync.error.${trouble}` } }, t)}
        <PhysicalButton
          size="sm"
          onClick={() => {
            close()
            onOpenSettings('cloud')
          }}
        >
          {t('cloudSync.signIn')}
        </PhysicalButton>
      </NoticeBar>
    </InNoticeStack>
  )
}
