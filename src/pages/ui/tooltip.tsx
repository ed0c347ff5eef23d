import type { TooltipProps } from '@mantine/core'
import { useMergedRef } from '@mantine/hooks'
import { cloneElement, type ReactElement, type Ref, useEffect, useRef, useState } from 'react'

type Library = typeof import('./library-tooltip.ts')

let library: Library | undefined
let fetching: Promise<Library> | undefined

async function fetchLibrary(): Promise<Library> {
  await new Promise((resolve) => window.requestIdleCallback(resolve))
  library = await import('./library-tooltip.ts')
  return library
}

interface Props extends Omit<TooltipProps, 'children' | 'target'> {
  children: ReactElement<{ ref?: Ref<HTMLElement> }>
}

/** The library's own. The first page is drawn without its code, which is large: nobody points at anything before. */
export function Tooltip(props: Props) {
  // Another element around a control would begin it anew.
  const [early] = useState(library)
  return early ? <early.Tooltip {...props} /> : <LateTooltip {...props} />
}

function LateTooltip({ children, ...props }: Props) {
  const [late, setLate] = useState<Library>()
  const target = useRef<HTMLElement>(null)
  const ref = useMergedRef(target, children.props.ref)
  useEffect(() => {
    fetching ??= fetchLibrary()
    fetching.then(setLate, () => {
      fetching = undefined
    })
  }, [])
  return (
    <>
      {cloneElement(children, { ref })}
      {late && <late.Tooltip {...props} target={target} />}
    </>
  )
}
