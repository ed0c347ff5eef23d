export type Reading = Record<string, unknown>

/** Whoever asks doesn't ask again for a while. */
export const NO_READER: Reading = { available: false, reason: 'uiautomation-missing' }
