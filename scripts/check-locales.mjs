// Fails when the catalogues differ in keys, their order or their slots. That the program asks for no other key, the compiler sees.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { LOCALE_CODES } from '../src/shared/texts/lookup.ts'

const root = join(import.meta.dirname, '..')
const faults = []

/** Each language has the forms for numbers that it needs: "notes#one" beside "notes". */
const isForm = (key) => key.includes('#')

const catalogs = new Map(
  LOCALE_CODES.map((locale) => {
    const text = readFileSync(join(root, 'src/locales', `${locale}.json`), 'utf8')
    // An object keeps one of two equal keys, so they are counted in the text.
    const all = [...text.matchAll(/^ {2}"([^"]+)":/gm)].map(([, key]) => key)
    const keys = all.filter((key) => !isForm(key))
    return [locale, { keys, forms: all.filter(isForm), texts: JSON.parse(text) }]
  }),
)
const english = catalogs.get('en')
const known = new Set(english.keys)
/** Its example slot is shown as written, translated name included. */
const SHOWN_AS_WRITTEN = 'template.outputHelperText'

const slotsOf = (text) => (text.match(/\{\{.*?\}\}/g) ?? []).sort().join(' ')

if (known.size !== english.keys.length) faults.push('en: a key stands twice')
for (const [locale, { keys, forms, texts }] of catalogs) {
  const own = new Set(keys)
  const missing = english.keys.filter((key) => !own.has(key))
  const extra = keys.filter((key) => !known.has(key))
  if (missing.length > 0) faults.push(`${locale}: missing ${missing.join(', ')}`)
  if (extra.length > 0) faults.push(`${locale}: not in en ${extra.join(', ')}`)
  if (missing.length + extra.length === 0 && keys.join() !== english.keys.join())
    faults.push(`${locale}: another order`)
  const kinds = new Intl.PluralRules(locale).resolvedOptions().pluralCategories
  for (const form of forms) {
    const [key, kind] = form.split('#')
    if (!own.has(key) || !kinds.includes(kind)) faults.push(`${locale}: ${form} is no form of a text`)
  }
  for (const key of keys) {
    if (typeof texts[key] !== 'string') faults.push(`${locale}: ${key} is no text`)
    else if (key !== SHOWN_AS_WRITTEN && known.has(key) && slotsOf(texts[key]) !== slotsOf(english.texts[key])) {
      faults.push(`${locale}: ${key} has other slots than in en`)
    }
  }
}

if (faults.length > 0) {
  console.error(faults.join('\n'))
  process.exit(1)
}
console.log(`${catalogs.size} catalogues with the same ${known.size} keys`)
