import { element, hear } from '../page.ts'

const line = element('line')

hear('caption:segment', show)
hear('caption:delta', show)
hear('caption:hide', () => show({ text: '' }))

function show(caption: unknown) {
  const { text } = caption as { text?: unknown }
  line.textContent = typeof text === 'string' ? text : ''
  line.hidden = line.textContent === ''
}
