import { POPUP_TEXT_KEYS, type PopupI18nStrings } from '../../shared/popups/texts.ts'
import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'

/** For the texts that the main process itself puts in front of the user. */
export function getPopupTranslator() {
  return getI18n(configGet('language')).t
}

/** Made anew for every payload, so that a changed language shows with the next message. */
export function getPopupI18nStrings(): PopupI18nStrings {
  const translate = getPopupTranslator()
  return Object.fromEntries(
    Object.entries(POPUP_TEXT_KEYS).map(([field, key]) => [field, translate(key)]),
  ) as PopupI18nStrings
}
