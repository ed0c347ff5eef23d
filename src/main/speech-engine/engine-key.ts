import { randomUUID } from 'node:crypto'

/**
 * Every user of the machine reaches the engine's port. Only who has this key, which the engine gets at its
 * start, may have it do anything.
 */
export const ENGINE_HEADERS = { 'X-Engine-Key': randomUUID() }
