import { Fragment, type ReactNode } from 'react'
import en from '../../locales/en.json'
import { useI18n } from '../texts/i18n.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import { SETTINGS_TAB_LABELS, SETTINGS_TAB_ORDER, type SettingsTabId } from './routes.ts'
import { openSettings } from './window-events.ts'

interface Place {
  /** Finds the words that name it. */
  pattern: RegExp
  open: () => void
}

/** A text in which the places that it names can be clicked. */
export function PlaceText({ text, places }: { text: string; places: readonly Place[] }): ReactNode {
  const [place, ...others] = places
  if (!place) return text
  const match = place.pattern.exec(text)
  if (!match) return <PlaceText text={text} places={others} />
  return (
    <Fragment>
      <PlaceText text={text.slice(0, match.index)} places={others} />
      <LinkButton onClick={place.open}>{match[0]}</LinkButton>
      <PlaceText text={text.slice(match.index + match[0].length)} places={others} />
    </Fragment>
  )
}

export function placeNamed(...names: string[]): RegExp {
  return new RegExp(names.map(escapeForPattern).join('|'))
}

/** "Settings → Audio" in whichever way the text writes it; a text without a translation names it in English. */
export function useSettingsPlace(): (tab: SettingsTabId, beforeOpening?: () => void) => Place {
  const { t } = useI18n()
  return (tab, beforeOpening) => {
    const key = SETTINGS_TAB_LABELS[tab]
    const [settings, label] = [
      [t('nav.settings'), en['nav.settings']],
      [t(key), en[key]],
    ].map((names) => names.map(escapeForPattern).join('|'))
    return {
      pattern: new RegExp(`(?:${settings})\\S?\\s*[>›→]\\s*\\p{Ps}?(?:${label})`, 'u'),
      open() {
        beforeOpening?.()
        openSettings(tab)
      },
    }
  }
}

/** A text such as "Check it in Settings → Audio." that leads there. */
export function SettingsText({ text }: { text: string }): ReactNode {
  const settingsPlace = useSettingsPlace()
  return <PlaceText text={text} places={SETTINGS_TAB_ORDER.map((tab) => settingsPlace(tab))} />
}

function escapeForPattern(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
}
