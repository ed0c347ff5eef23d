import type english from '../../locales/en.json'
import type { TextParameters } from './lookup.ts'

/** A text that the catalogues hold; any other doesn't compile. Its forms for some numbers are found by themselves. */
export type TextKey = Exclude<keyof typeof english, `${string}#${string}`>

/** Gives a text in the user's language. */
export type Translate = (key: TextKey, params?: TextParameters) => string
