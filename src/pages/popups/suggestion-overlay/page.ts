import type { SuggestionOverlayContent } from '../../../shared/popups/payloads.ts'
import { element, hear, make, send } from '../page.ts'

const panel = element('candidates')

hear('suggestionPopup:show', draw)
hear('suggestionPopup:update', draw)
hear('suggestionPopup:hide', () => draw({ candidates: [], activeIndex: 0 }))

function draw({ candidates }: SuggestionOverlayContent) {
  panel.hidden = candidates.length === 0
  panel.replaceChildren(
    ...candidates.map(({ text }, index) => {
      const row = make('div', '', text)
      row.addEventListener('mousedown', () => send('suggestionPopup:accept', index))
      return row
    }),
  )
}
