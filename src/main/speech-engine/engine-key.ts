import { randomUUID } from 'node:crypto'

/**
 * Every user of the machine reaches the engine's port. Only who has this key, which the engine gets at its
 * start, may ask it what is being typed.
 */
export const ENGINE_KEY = randomUUID()
