import { Fragment, type ReactNode } from 'react'
import type { KeyBinding } from '../../shared/keys/binding.ts'
import { formatBindingSegments } from '../../shared/keys/display.ts'
import { getPlatform, useSegmentText } from './binding-text.ts'
import { useKeySigns } from './key-signs.ts'
import classes from './keycaps.module.css'

type KeycapSize = 'sm' | 'md' | 'lg'

/** The monospace font has no Hangul and no arrows, which would stand apart in it. */
const NON_LATIN = /[^\u0020-\u024f]/

interface KeycapProps {
  size?: KeycapSize
  muted?: boolean
  children: ReactNode
}

export function Keycap({ size = 'md', muted = false, children }: KeycapProps) {
  const isLatin = typeof children !== 'string' || !NON_LATIN.test(children)
  return (
    <kbd className={classes.cap} data-size={size} data-muted={muted || undefined} data-latin={isLatin || undefined}>
      {children}
    </kbd>
  )
}

interface BindingKeycapsProps {
  binding: KeyBinding | null | undefined
  size?: KeycapSize
}

export function BindingKeycaps({ binding, size }: BindingKeycapsProps) {
  const textOf = useSegmentText()
  const signs = useKeySigns()
  const platform = getPlatform()
  const texts = formatBindingSegments(binding, platform, signs).map(textOf)
  return (
    <span className={classes.caps} data-mac={platform === 'darwin' || undefined}>
      {texts.map((text, index) => (
        <Fragment key={text}>
          {index > 0 && platform !== 'darwin' && <span className={classes.plus}>+</span>}
          <Keycap size={size}>{text}</Keycap>
        </Fragment>
      ))}
    </span>
  )
}
