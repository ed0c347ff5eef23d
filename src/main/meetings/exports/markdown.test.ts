import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { markdownToDocx } from './markdown-to-docx.ts'
import { renderMeetingPdfHtml } from './markdown-to-html.ts'

test.each([
  ['## Plan ##', '<h2>Plan</h2>'],
  ['#### Deep', '<h3>Deep</h3>'],
  ['#tag', '<p>#tag</p>'],
  ['a < b & c\nd\n\n1. item', '<p>a &lt; b &amp; c<br>d</p>\n<p>1. item</p>'],
  ['- a\n  - [x] **b** c\n- [ ]', '<ul>\n<li>a</li>\n<li>☑ <strong>b</strong> c</li>\n<li>[ ]</li>\n</ul>'],
  ['***\n* * *', '<hr>\n<ul>\n<li>* *</li>\n</ul>'],
  [
    '| a | b |\n|---|:--:|\n| 1 | 2 | 3 |\nend',
    '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td>2</td><td>3</td></tr></tbody></table>\n<p>end</p>',
  ],
  ['| note', '<table><tbody><tr><td>note</td></tr></tbody></table>'],
  ['<img src="x"> **', '<p>&lt;img src=&quot;x&quot;&gt; **</p>'],
])('%j', (markdown, html) => {
  expect(renderMeetingPdfHtml({ title: '', markdown })).toContain(`<h1></h1>\n${html}\n</body>`)
})

test('a page is in the language of its text, and its title is no markup', () => {
  const page = renderMeetingPdfHtml({
    title: '</title><script>',
    markdown: ' ',
    emptyMessage: '議事録はありません',
  })
  expect(page).not.toContain('<script>')
  expect(page).toContain('<p>議事録はありません</p>')
  const japanese = { title: '会議', markdown: '次の会議は月曜日です。' }
  expect(renderMeetingPdfHtml(japanese)).toContain('<html lang="ja">')
})

test('a Word file holds the text whole', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'docx-'))
  const file = join(folder, 'a.docx')
  const markdown =
    '## 결정\n- [ ] **김 대리** 견적서\u0001\n  - 금요일\n\n3. 셋\n\n| 시간 | 내용 |\n|--|--|\n| 00:05 | 시작 |'
  writeFileSync(file, await markdownToDocx(markdown, '주간 & 회의'))
  const partOf = (name: string) => execFileSync('unzip', ['-p', file, `word/${name}.xml`]).toString()
  const paragraphs = [...partOf('document').matchAll(/<w:p>.*?<\/w:p>/gs)].map(([paragraph]) => {
    const level = /<w:ilvl w:val="(\d)"/.exec(paragraph)?.[1] ?? ''
    return level + [...paragraph.matchAll(/<w:t(?: [^>]*)?>([^<]*)/g)].map(([, text]) => text).join('')
  })
  expect(paragraphs).toEqual([
    ...['주간 &amp; 회의', '결정', '0☐ 김 대리 견적서', '0금요일', '3. 셋', '시간', '내용', '00:05', '시작'],
  ])
  rmSync(folder, { recursive: true })
})
