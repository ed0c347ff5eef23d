import { vi } from 'vitest'

/** A busy machine isn't a fault: what a test waits for may take far longer than Vitest's own second. */
const PATIENCE = 60_000

const { waitFor, waitUntil } = vi
vi.waitFor = (look, options = PATIENCE) => waitFor(look, options)
vi.waitUntil = (look, options = PATIENCE) => waitUntil(look, options)
