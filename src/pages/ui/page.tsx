import type { ComponentPropsWithRef } from 'react'
import classes from './page.module.css'

/** The column in the middle of the window that a page is written into. */
export function Page(props: ComponentPropsWithRef<'div'>) {
  return <div {...props} className={classes.page} />
}
