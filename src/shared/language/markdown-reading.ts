/**
 * How the pages and the files read the Markdown of language models, so that every word of it is shown. "3~4월, 10~15%"
 * strikes nothing out.
 */
export const GFM = { singleTilde: false } as const

/** Behind or before these, "**결정(안)**은" is bold as well: Korean, Japanese and Chinese go on without a blank. */
const BESIDE_BOLD = ')]"\'%.,:;!?…“”‘’「」『』《》〈〉【】（）。、，：；！？％'

export const MARKDOWN_READING = {
  // "[12:34]: Agreed" would be the address of each "[12:34]", and shown nowhere.
  disable: { null: ['definition'] },
  attentionMarkers: { null: Array.from(BESIDE_BOLD, (character) => character.charCodeAt(0)) },
}
