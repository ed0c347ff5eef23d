import classes from './chat.module.css'

/** Someone is about to answer. */
export function TypingDots() {
  return (
    <span className={classes.typing}>
      <i />
      <i />
      <i />
    </span>
  )
}
