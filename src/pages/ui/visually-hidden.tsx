import type { ComponentPropsWithRef } from 'react'
import classes from './ui.module.css'

/** Only for who has the page read aloud. */
export function VisuallyHidden(props: ComponentPropsWithRef<'span'>) {
  return <span {...props} className={classes.unseen} />
}
