import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import { minutesToMarkdown, readMinutes } from '../../../shared/meetings/minutes.ts'

vi.stubGlobal('window', {})
vi.mock('../../ui/use-open-address.ts', () => ({ useOpenAddress: () => () => {} }))
const { stripThinkTags } = await import('./chat-model.ts')
const { bodyBesideActionItems, extractActionItems, withoutChecklistLines } = await import('./checklist.ts')
const { parseCitationTimestampMs, splitTextWithCitations } = await import('./citations.tsx')
const { MarkdownRenderer } = await import('./markdown-renderer.tsx')
const { selectSummarySource } = await import('./summary-source.ts')

test.each([
  ['[0:05]', 5000],
  ['[1:02:03]', 3_723_000],
  ['[99:999:59]', 416_399_000],
  [' 12:34 ', 754_000],
  ['[5:60]', null],
  ['[1234:00]', null],
])('%s names %s ms', (token, expected) => expect(parseCitationTimestampMs(token)).toBe(expected))

test('a text is split at its citations and at nothing that only looks like one', () => {
  const text = 'See [1:00] and [0:99], [ 1:00], 1:00 or [01:00:00][0:00]!'
  const parts = splitTextWithCitations(text)
  expect(parts.map((part) => (part.type === 'text' ? part.value : part.timestampMs))).toEqual([
    'See ',
    60_000,
    ' and [0:99], [ 1:00], 1:00 or ',
    3_600_000,
    0,
    '!',
  ])
  expect(splitTextWithCitations('')).toEqual([{ type: 'text', value: '' }])
})

test('checklist lines are to-dos, other lists are not', () => {
  const text = '# T\n- [ ] one\n  *[X]  two \r\n+ [ ] no\n- [ ]\n1. [x] no\n- [ ] '
  expect(extractActionItems(text)).toEqual([
    { id: 'todo-1', lineIndex: 1, done: false, text: 'one' },
    { id: 'todo-2', lineIndex: 2, done: true, text: 'two' },
    { id: 'todo-6', lineIndex: 6, done: false, text: '' },
  ])
  expect(withoutChecklistLines(text)).toBe('# T\n+ [ ] no\n- [ ]\n1. [x] no')
})

test('headings go with the to-dos where they stood over nothing else', () => {
  const text = '# T\n## To-dos\n### Ann\n- [ ] one\n\n## Empty\n## Plan\nSoon.\n- [x] two\n## Next\n- [ ] three'
  expect(bodyBesideActionItems(text)).toBe('# T\n\n## Plan\nSoon.')
})

test('minutes of another device are read whatever is missing in them', () => {
  const minutes = readMinutes({ summary: ' S ', actionItems: [{ task: 'call', assignee: ' ', deadline: 'Friday' }, 7] })
  expect(minutes && minutesToMarkdown(minutes, (key) => key)).toBe(
    'S\n\n## meetings.summary.actionItems\n- [ ] call (Friday)',
  )
  expect(selectSummarySource([], '  ', readMinutes({ summary: ' ' })).kind).toBe('none')
})

test.each([
  ['<think>a\nb</think>  Yes <THINK>c</THINK>.', 'Yes .'],
  ['Yes. <think>still', 'Yes.'],
  ['no </think> tag', 'no </think> tag'],
])('reasoning is left out of %j', (text, shown) => expect(stripThinkTags(text)).toBe(shown))

test('a line break that a model writes in a table is one', () => {
  const content = '| Time | What |\n|--|--|\n| 00:05 | price<br>date |'
  const html = renderToStaticMarkup(createElement(MarkdownRenderer, { content, onCitationClick() {} }))
  expect(html).toMatch(/<td>price<br\/>\s*date<\/td>/)
})

test('a picture that a model names is not fetched until the user asks for it', () => {
  const content = '![plan](https://elsewhere.example/?minutes=secret) <img src="https://elsewhere.example/x">'
  const html = renderToStaticMarkup(createElement(MarkdownRenderer, { content, onCitationClick() {} }))
  expect(html).toContain('>plan</a>')
  expect(html).not.toContain('<img')
})
