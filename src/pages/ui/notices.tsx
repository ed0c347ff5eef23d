import { IconAlertTriangle, IconCircleCheck, IconCircleX, IconInfoCircle, IconX } from '@tabler/icons-react'
import {
  createContext,
  type ReactNode,
  type Ref,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useI18n } from '../texts/i18n.tsx'
import { IconButton } from './icon-button.tsx'
import classes from './page.module.css'
import { PhysicalButton } from './physical-button.tsx'

type Severity = 'success' | 'info' | 'warning' | 'error'

interface NotifyOptions {
  message: string
  severity?: Severity
  /** Milliseconds; by default 5,000, or 8,000 for an error. */
  duration?: number
  action?: { label: string; onClick: () => void }
  /** Runs once when the notice ends in any way other than its action: this is where a deletion becomes real. */
  onExpire?: () => void
}

type Notify = (options: NotifyOptions) => void

const NotifyContext = createContext<Notify | null>(null)
const NoticeStackContext = createContext<RefObject<HTMLElement | null> | null>(null)

export function useNotify(): Notify {
  const notify = useContext(NotifyContext)
  if (!notify) throw new Error('useNotify must be used inside NotifyProvider')
  return notify
}

interface ShownNotice extends NotifyOptions {
  key: number
  position: ListPosition | null
}

/** Shows one notice at a time. A new notice ends the one before it, as if its time had run out. */
export function NotifyProvider({ children }: { children: ReactNode }) {
  const [shown, setShown] = useState<ShownNotice | null>(null)
  // As a state it would have the whole page drawn twice at the start.
  const stack = useRef<HTMLDivElement>(null)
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
      setShown({ ...options, key: lastKey.current, position: keyboardPosition() })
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
      <NoticeStackContext.Provider value={stack}>{children}</NoticeStackContext.Provider>
      <div ref={stack} aria-live="polite" className={classes.notices}>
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
      </div>
    </NotifyContext.Provider>
  )
}

/**
 * Puts something else that speaks up above the notice, so that neither covers the other. For what comes once the page is
 * there, not with its first drawing.
 */
export function InNoticeStack({ children }: { children: ReactNode }) {
  const stack = useContext(NoticeStackContext)?.current
  return stack && createPortal(<div className={classes.lasting}>{children}</div>, stack)
}

interface NoticeProps {
  notice: ShownNotice
  onAction: () => void
  onClose: () => void
}

function Notice({ notice, onAction, onClose }: NoticeProps) {
  const { severity, action, message, position, onExpire } = notice
  // With a screen reader it takes longer to hear what is gone and to take it back.
  const isWayBack = position !== null && onExpire !== undefined
  const duration = notice.duration ?? (isWayBack ? 20_000 : severity === 'error' ? 8000 : 5000)
  const bar = useRef<HTMLDivElement>(null)
  const actionButton = useRef<HTMLButtonElement>(null)
  const latestClose = useRef(onClose)
  latestClose.current = onClose
  // What ended while the window was hidden is still to be read; a deletion goes on all the same.
  const waitsToBeSeen = !onExpire
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const start = () => {
      clearTimeout(timer)
      if (!waitsToBeSeen || !document.hidden) timer = setTimeout(() => latestClose.current(), duration)
    }
    start()
    if (waitsToBeSeen) document.addEventListener('visibilitychange', start)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', start)
    }
  }, [duration, waitsToBeSeen])

  useEffect(() => {
    const closeFromInside = ({ key }: KeyboardEvent) => {
      if (key === 'Escape' && bar.current?.contains(document.activeElement)) latestClose.current()
    }
    document.addEventListener('keydown', closeFromInside)
    return () => document.removeEventListener('keydown', closeFromInside)
  }, [])

  // The item under the keyboard's focus is gone: the way back is next, then its neighbour in the list.
  useLayoutEffect(() => {
    const button = actionButton.current
    if (!button || !position || position.item.isConnected) return
    button.focus()
    return () => {
      if (document.activeElement === button) position.neighbour?.focus()
    }
  }, [position])

  return (
    <NoticeBar ref={bar} severity={severity} onClose={onClose}>
      <span>{message}</span>
      {action && (
        <PhysicalButton ref={actionButton} size="sm" tone="ghost" className={classes.noticeAction} onClick={onAction}>
          {action.label}
        </PhysicalButton>
      )}
    </NoticeBar>
  )
}

interface ListPosition {
  item: HTMLElement
  neighbour: HTMLElement | null | undefined
}

/** The list item that someone at the keyboard is in; null for the mouse. */
function keyboardPosition(): ListPosition | null {
  const item = document.activeElement?.matches(':focus-visible') && document.activeElement.closest('li')
  if (!item) return null
  const neighbour = item.nextElementSibling ?? item.previousElementSibling
  return { item, neighbour: neighbour?.querySelector('button') }
}

const ICONS: Record<Severity, typeof IconInfoCircle> = {
  success: IconCircleCheck,
  info: IconInfoCircle,
  warning: IconAlertTriangle,
  error: IconCircleX,
}

interface NoticeBarProps {
  ref?: Ref<HTMLDivElement>
  severity?: Severity
  onClose: () => void
  children: ReactNode
}

/** The look of everything that speaks up at the bottom of the window. */
export function NoticeBar({ ref, severity, onClose, children }: NoticeBarProps) {
  const { t } = useI18n()
  const Icon = severity && ICONS[severity]
  return (
    <div
      ref={ref}
      role={severity === 'error' ? 'alert' : undefined}
      className={classes.notice}
      data-severity={severity}
    >
      {Icon && <Icon size={18} aria-hidden="true" className={classes.noticeIcon} />}
      <div className={classes.noticeText}>{children}</div>
      <IconButton label={t('common.close')} onClick={onClose}>
        <IconX size={16} aria-hidden="true" />
      </IconButton>
    </div>
  )
}
