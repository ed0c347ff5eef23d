import { KEY_CATALOG, type KeyCatalogEntry } from '../../shared/keys/catalog.ts'
import { sameLetters } from '../../shared/texts/same-letters.ts'

/** The keys whose name, search words or translated name hold the text, in the catalogue's order. */
export function searchKeyCatalog(
  query: string,
  localizedLabels: Readonly<Record<string, string>> = {},
): KeyCatalogEntry[] {
  const text = sameLetters(query.trim())
  if (!text) return [...KEY_CATALOG]
  return KEY_CATALOG.filter((entry) =>
    [entry.label, ...entry.aliases, localizedLabels[`${entry.device}:${entry.code}`] ?? ''].some((name) =>
      sameLetters(name).includes(text),
    ),
  )
}
