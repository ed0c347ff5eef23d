import { afterEach } from 'vitest'
import { lastPrinted } from './display.ts'

/** Whatever failed, the reason often stands there. */
afterEach(({ task }) => {
  if (task.result?.state === 'fail') console.log(lastPrinted())
})
