import { useVirtualizer, type Virtualizer } from '@tanstack/react-virtual'
import { type ReactNode, type Ref, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { classNames } from './class-names.ts'
import classes from './virtual-lines.module.css'

/** The part of the window in which a page scrolls. */
export const PAGE_VIEWPORT = '[data-overlayscrollbars-viewport]'

interface VirtualLinesProps<Item> {
  items: readonly Item[]
  keyOf: (item: Item) => string
  /** Selects the element around the list that scrolls; the list may begin anywhere inside it. */
  viewport: string
  handle?: Ref<Virtualizer<HTMLElement, Element>>
  label?: string
  className?: string
  children: (item: Item, index: number) => ReactNode
}

const LINE_HEIGHT = 34

/** Draws only the lines near the view, however many there are. */
export function VirtualLines<Item>({
  items,
  keyOf,
  viewport,
  handle,
  label,
  className,
  children,
}: VirtualLinesProps<Item>) {
  const list = useRef<HTMLUListElement>(null)
  const [offset, setOffset] = useState(0)
  const scroller = () => list.current?.closest<HTMLElement>(viewport) ?? null
  const virtualizer = useVirtualizer<HTMLElement, Element>({
    count: items.length,
    getScrollElement: scroller,
    estimateSize: () => LINE_HEIGHT,
    getItemKey: (index) => keyOf(items[index] as Item),
    overscan: 10,
    scrollMargin: offset,
  })
  useImperativeHandle(handle, () => virtualizer, [virtualizer])

  // What stands above the list can change its height with any render.
  useLayoutEffect(() => {
    const outer = scroller()
    if (!outer || !list.current) return
    const top = list.current.getBoundingClientRect().top - outer.getBoundingClientRect().top + outer.scrollTop
    setOffset(Math.round(top))
  })

  const rows = virtualizer.getVirtualItems()
  return (
    <ul
      ref={list}
      aria-label={label}
      className={classNames(classes.lines, className)}
      style={{ height: virtualizer.getTotalSize() }}
    >
      {rows.map(({ index, key, start }) => (
        <li
          key={key}
          ref={virtualizer.measureElement}
          data-index={index}
          className={classes.slot}
          style={{ transform: `translateY(${start - offset}px)` }}
        >
          {children(items[index] as Item, index)}
        </li>
      ))}
    </ul>
  )
}
