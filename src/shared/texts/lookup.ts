import { finalSoundOf, particleAgrees } from '../hangul/final-sound.ts'

export const LOCALE_CODES = ['ko', 'en', 'ja', 'zh', 'zh-TW', 'es', 'fr', 'de', 'pt', 'ru', 'vi', 'th'] as const
export type LocaleCode = (typeof LOCALE_CODES)[number]
const LOCALE_CODE_SET: ReadonlySet<unknown> = new Set(LOCALE_CODES)

/** Each language by its own name for itself, in the order of the language list. */
export const LOCALE_META: readonly { code: LocaleCode; nativeName: string }[] = [
  { code: 'ko', nativeName: '한국어' },
  { code: 'en', nativeName: 'English' },
  { code: 'ja', nativeName: '日本語' },
  { code: 'zh', nativeName: '简体中文' },
  { code: 'zh-TW', nativeName: '繁體中文' },
  { code: 'es', nativeName: 'Español' },
  { code: 'fr', nativeName: 'Français' },
  { code: 'de', nativeName: 'Deutsch' },
  { code: 'pt', nativeName: 'Português' },
  { code: 'ru', nativeName: 'Русский' },
  { code: 'vi', nativeName: 'Tiếng Việt' },
  { code: 'th', nativeName: 'ไทย' },
]

export const DEFAULT_LOCALE: LocaleCode = 'ko'

/** One flat record from whole key to text; a key may be the beginning of another. */
export type LocaleCatalog = Readonly<Record<string, string>>
export type TextParameters = Readonly<Record<string, string | number>>

export function isValidLocale(value: unknown): value is LocaleCode {
  return LOCALE_CODE_SET.has(value)
}

const pluralRules = new Map<string, Intl.PluralRules>()

/** A text may have a form of its own for a kind of number: "notes#one" beside "notes". */
function formFor(catalog: LocaleCatalog, locale: string, key: string, { count }: TextParameters): string {
  if (count === undefined || !Object.hasOwn(catalog, `${key}#one`)) return key
  // The rules for Brazil have "0 palavra", which nobody writes there.
  const rules = pluralRules.get(locale) ?? new Intl.PluralRules(locale === 'pt' ? 'pt-PT' : locale)
  pluralRules.set(locale, rules)
  // It may come written for people, as in "1,234".
  const form = `${key}#${rules.select(Number(String(count).replace(/[^\d]/g, '')))}`
  return Object.hasOwn(catalog, form) ? form : key
}

/** The forms of a Korean particle, by what the catalogue has behind a slot. */
const PARTICLES: Readonly<Record<string, readonly string[]>> = {
  '을(를)': ['을', '를'],
  '와(과)': ['과', '와'],
  '(으)로': ['으로', '로'],
  와: ['과', '와'],
  이: ['이', '가'],
}
const PARTICLE_BEHIND_SLOT = /(\{\{(\w+)\}\}[’']?)(을\(를\)|와\(과\)|\(으\)로|와|이)(?= )/g

function withFittingParticles(text: string, params: TextParameters): string {
  return text.replace(PARTICLE_BEHIND_SLOT, (written, slot: string, name: string, particle: string) => {
    const sound = finalSoundOf(String(params[name] ?? ''))
    const fitting = sound && PARTICLES[particle]?.find((form) => particleAgrees(form, sound))
    return fitting ? slot + fitting : written
  })
}

/** The text of the first catalogue that holds the key, else the key itself, with its "{{name}}" slots filled. */
export function resolveTranslationWithFallback(
  key: string,
  primary: LocaleCatalog | undefined,
  enFallback?: LocaleCatalog,
  koFallback?: LocaleCatalog,
  params: TextParameters = {},
  locale = 'en',
): string {
  let text = key
  for (const catalog of [primary, enFallback, koFallback]) {
    if (!catalog || !Object.hasOwn(catalog, key)) continue
    text = catalog[formFor(catalog, catalog === primary ? locale : 'en', key, params)] ?? key
    break
  }
  text = withFittingParticles(text, params)
  for (const [name, value] of Object.entries(params)) text = text.replaceAll(`{{${name}}}`, () => String(value))
  return text
}
