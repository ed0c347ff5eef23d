import type { ComponentPropsWithRef } from 'react'
import classes from './ui.module.css'

/** A button that reads as a part of the text around it. */
export function LinkButton(props: Omit<ComponentPropsWithRef<'button'>, 'type' | 'className'>) {
  return <button type="button" className={classes.link} {...props} />
}
