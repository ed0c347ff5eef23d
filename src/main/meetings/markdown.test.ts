import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseInlineRuns, parseMarkdownBlocks } from './markdown-blocks.ts'
import { markdownToDocx } from './markdown-to-docx.ts'
import { markdownToSimpleHtml, renderMeetingPdfHtml } from './markdown-to-html.ts'

test.each([
  ['## Next steps ##', { kind: 'heading', level: 2, text: 'Next steps' }],
  ['## Plan#', { kind: 'heading', level: 2, text: 'Plan' }],
  ['#### Deep', { kind: 'heading', level: 3, text: 'Deep' }],
  ['#tag', { kind: 'paragraph', lines: ['#tag'] }],
  ['- [x] done', { kind: 'checkbox', checked: true, text: 'done' }],
  ['- [ ]', { kind: 'bullet', text: '[ ]' }],
  ['***', { kind: 'rule' }],
  ['* * *', { kind: 'bullet', text: '* *' }],
  ['1. item', { kind: 'paragraph', lines: ['1. item'] }],
  ['| note', { kind: 'table', header: [], rows: [['note']] }],
  ['| a | b |\n|---|:--:|\n| 1 | 2 |', { kind: 'table', header: ['a', 'b'], rows: [['1', '2']] }],
])('%j', (markdown, block) => {
  expect(parseMarkdownBlocks(markdown)).toEqual([block])
})

test('bold is what stands between two pairs of stars', () => {
  expect(parseInlineRuns('x **y** z').map(({ text, bold }) => (bold ? text.toUpperCase() : text))).toEqual([
    'x ',
    'Y',
    ' z',
  ])
  expect(parseInlineRuns('**')).toEqual([{ text: '**', bold: false }])
})

test('a page shows lists and tables, and nothing in a document becomes markup', () => {
  expect(markdownToSimpleHtml('- a\n- [x] **b**\n\na < b & c\nd')).toBe(
    '<ul>\n<li>a</li>\n<li>☑ <strong>b</strong></li>\n</ul>\n<p>a &lt; b &amp; c<br>d</p>',
  )
  const page = renderMeetingPdfHtml({ title: '</title><script>', markdown: ' ', emptyMessage: 'none', lang: '"' })
  expect(page).not.toContain('<script>')
  expect(page).toContain('<p>none</p>')
})

test('a Word file holds the text whole, Korean and forbidden characters included', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'docx-'))
  const file = join(folder, 'a.docx')
  writeFileSync(
    file,
    await markdownToDocx(
      '## 결정\n- [ ] **김 대리** 견적서\u0001\n\n| 시간 | 내용 |\n|--|--|\n| 00:05 | 시작 |',
      '주간 & 회의',
    ),
  )
  const xml = execFileSync('unzip', ['-p', file, 'word/document.xml']).toString()
  expect(readFileSync(file).subarray(0, 2).toString()).toBe('PK')
  expect([...xml.matchAll(/<w:t(?: [^>]*)?>([^<]*)/g)].map((found) => found[1])).toEqual([
    '주간 &amp; 회의',
    '결정',
    '☐ ',
    '김 대리',
    ' 견적서',
    '시간',
    '내용',
    '00:05',
    '시작',
  ])
  rmSync(folder, { recursive: true })
})
