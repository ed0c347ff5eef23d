import { join } from 'node:path'

/** Speech that comes with the project: `bench/recordings/README.md` describes it. */
export const RECORDINGS = join(import.meta.dirname, '../recordings')
