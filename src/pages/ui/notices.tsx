import { IconAlertTriangle, IconCircleCheck, IconCircleX, IconInfoCircle, IconX } from '@tabler/icons-react'
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { useI18n } from '../texts/i18n.tsx'
import classes from './page.module.css'
import { PhysicalButton } from './physical-button.tsx'

export type Severity = 'success' | 'info' | 'warning' | 'error'

export interface NotifyOptions {
  message: string
  severity?: Severity
  /** Milliseconds; by default 5,000, or 8,000 for an error. */
  duration?: number
  action?: { label: string; onClick: () => void }
  /** Runs once when the notice ends in any way other than its action: this is where a deletion becomes real. */
  onExpire?: () => void
}

export type Notify = (options: NotifyOptions) => void

const NotifyContext = createContext<Notify | null>(null)

export function useNotify(): Notify {
  const notify = useContext(NotifyContext)
  if (!notify) throw new Error('useNotify must be used inside NotifyProvider')
  return notify
}

/** Shows one notice at a time. A new notice ends the one before it, as if its time had run out. */
export function NotifyProvider({ children }: { children: ReactNode }) {
  const [shown, setShown] = useState<(NotifyOptions & { key: number }) | null>(null)
  const pending = useRef<NotifyOptions | null>(null)
  const lastKey = useRef(0)

  const settle = useCallback((expired: boolean) => {
    const notice = pending.current
    pending.current = null
    if (expired) notice?.onExpire?.()
  }, [])

  const notify = useCallback<Notify>(
    (options) => {
      settle(true)
      lastKey.current += 1
      pending.current = options
      setShown({ ...options, key: lastKey.current })
    },
    [settle],
  )

  const close = useCallback(
    (key: number) => {
      if (key !== lastKey.current) return
      setShown(null)
      settle(true)
    },
    [settle],
  )

  return (
    <NotifyContext.Provider value={notify}>
      {children}
      {shown && (
        <Notice
          key={shown.key}
          notice={shown}
          onAction={() => {
            const action = shown.action
            settle(false)
            setShown((current) => (current?.key === shown.key ? null : current))
            action?.onClick()
          }}
          onClose={() => close(shown.key)}
        />
      )}
    </NotifyContext.Provider>
  )
}

interface NoticeProps {
  notice: NotifyOptions
  onAction: () => void
  onClose: () => void
}

function Notice({ notice, onAction, onClose }: NoticeProps) {
  const { severity, action, message } = notice
  const duration = notice.duration ?? (severity === 'error' ? 8000 : 5000)
  const latestClose = useRef(onClose)
  latestClose.current = onClose
  useEffect(() => {
    const timer = setTimeout(() => latestClose.current(), duration)
    return () => clearTimeout(timer)
  }, [duration])

  return (
    <NoticeBar severity={severity} onClose={onClose}>
      {message}
      {action && (
        <PhysicalButton size="sm" tone="ghost" className={classes.noticeAction} onClick={onAction}>
          {action.label}
        </PhysicalButton>
      )}
    </NoticeBar>
  )
}

const ICONS: Record<Severity, typeof IconInfoCircle> = {
  success: IconCircleCheck,
  info: IconInfoCircle,
  warning: IconAlertTriangle,
  error: IconCircleX,
}

interface NoticeBarProps {
  severity?: Severity
  onClose: () => void
  children: ReactNode
}

/** The look of everything that speaks up at the bottom of the window. */
export function NoticeBar({ severity, onClose, children }: NoticeBarProps) {
  const { t } = useI18n()
  const Icon = severity && ICONS[severity]
  const role = useMemo(() => (severity === 'error' ? 'alert' : 'status'), [severity])
  return (
    <div role={role} className={classes.notice} data-severity={severity}>
      {Icon && <Icon size={18} aria-hidden="true" className={classes.noticeIcon} />}
      <div className={classes.noticeText}>{children}</div>
      <button type="button" className={classes.noticeClose} aria-label={t('common.close')} onClick={onClose}>
        <IconX size={16} aria-hidden="true" />
      </button>
    </div>
  )
}
