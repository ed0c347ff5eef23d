import { send } from '../page.ts'

/** The overlay covers a whole monitor, so there is always a way out of it. */
const dismiss = () => send('screenOcr:dismiss', {})
addEventListener('click', dismiss)
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') dismiss()
})
