import type { ComponentPropsWithRef } from 'react'
import { classNames } from './class-names.ts'
import classes from './ui.module.css'

export function MetalCard({ inset = false, className, ...others }: ComponentPropsWithRef<'div'> & { inset?: boolean }) {
  return <div {...others} data-inset={inset || undefined} className={classNames(classes.card, className)} />
}
