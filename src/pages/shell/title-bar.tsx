import { IconCopy, IconMinus, IconSquare, IconX } from '@tabler/icons-react'
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { UpdateChip } from '../updates/update-chip.tsx'
import classes from './shell.module.css'

/** The window needs this long to settle before it can say whether it is maximised. */
const MAXIMISE_SETTLE_MS = 120
const isMac = window.desktopApi?.platform === 'darwin'

export function TitleBar() {
  const { t } = useI18n()
  const [maximized, setMaximized] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const refresh = useCallback(() => whenAnswered(desktopApi.window.isMaximized(), setMaximized), [])
  useEffect(() => {
    refresh()
    return () => clearTimeout(timer.current)
  }, [refresh])

  const maximize = () => {
    desktopApi.window.maximize()
    clearTimeout(timer.current)
    timer.current = setTimeout(refresh, MAXIMISE_SETTLE_MS)
  }

  return (
    <div className={classes.titleBar} data-mac={isMac || undefined}>
      <div className={classes.undraggable}>
        <UpdateChip />
        {!isMac && (
          <>
            <ControlButton label={t('shell.window.minimize')} onClick={() => desktopApi.window.minimize()}>
              <IconMinus size={15} />
            </ControlButton>
            <ControlButton label={t(maximized ? 'shell.window.restore' : 'shell.window.maximize')} onClick={maximize}>
              {maximized ? <IconCopy size={13} className={classes.mirrored} /> : <IconSquare size={13} />}
            </ControlButton>
            <ControlButton label={t('common.close')} danger onClick={() => desktopApi.window.close()}>
              <IconX size={15} />
            </ControlButton>
          </>
        )}
      </div>
    </div>
  )
}

interface ControlButtonProps {
  label: string
  danger?: boolean
  onClick: () => void
  children: ReactNode
}

function ControlButton({ label, danger = false, onClick, children }: ControlButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      className={classes.control}
      data-danger={danger || undefined}
      onClick={onClick}
    >
      {children}
    </button>
  )
}
