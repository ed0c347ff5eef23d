import type { ComponentPropsWithRef } from 'react'
import classes from './page.module.css'

/** The column in the middle of the window that a page is written into. */
export function Page({ narrow = false, ...others }: ComponentPropsWithRef<'div'> & { narrow?: boolean }) {
  return <div {...others} data-narrow={narrow || undefined} className={classes.page} />
}
