import type english from '../../locales/en.json'
import type { TextParameters } from './lookup.ts'

/** A text that the catalogues hold; any other doesn't compile. */
export type TextKey = keyof typeof english

/** Gives a text in the user's language. */
export type Translate = (key: TextKey, params?: TextParameters) => string
