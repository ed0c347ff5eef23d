import type { PartialOptions } from 'overlayscrollbars'
import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
import classes from './shell.module.css'

/** The scrollbar measures the page when it grows: once in a while is enough, and its text never changes direction. */
const SCROLLING: PartialOptions = {
  scrollbars: { theme: 'os-theme-vyra', autoHide: 'move', autoHideDelay: 800, clickScroll: true },
  update: {
    debounce: { mutation: [100, 300], resize: [100, 300], event: 33, env: 222 },
    flowDirectionStyles: () => ({}),
  },
}

interface PageAreaProps {
  /** What scrolls. */
  viewport: RefObject<HTMLDivElement | null>
  children: ReactNode
}

/** Where the pages stand. The first one is drawn without the code of its scrollbar. */
export function PageArea({ viewport, children }: PageAreaProps) {
  const area = useRef<HTMLElement>(null)
  useEffect(() => {
    let remove: (() => void) | undefined
    const add = async () => {
      const { OverlayScrollbars } = await import('overlayscrollbars')
      if (!remove || !area.current || !viewport.current) return
      const elements = { viewport: viewport.current, content: viewport.current }
      const scrollbar = OverlayScrollbars({ target: area.current, elements }, SCROLLING)
      remove = () => scrollbar.destroy()
    }
    const whenIdle = requestIdleCallback(() => void add())
    remove = () => cancelIdleCallback(whenIdle)
    return () => {
      remove?.()
      remove = undefined
    }
  }, [viewport])
  return (
    <main ref={area} className={classes.content}>
      <div ref={viewport} className={classes.view}>
        {children}
      </div>
    </main>
  )
}
