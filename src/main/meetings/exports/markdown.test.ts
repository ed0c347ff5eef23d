import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { markdownToDocx } from './markdown-to-docx.ts'
import { markdownToHtml, renderMeetingPdfHtml } from './markdown-to-html.ts'

test.each([
  ['## Plan ##', '<h2>Plan</h2>'],
  ['#### Deep', '<h3>Deep</h3>'],
  ['#tag', '<p>#tag</p>'],
  ['a < b & c\nd', '<p>a &lt; b &amp; c<br>d</p>'],
  ['- a\n  - [x] **b**', '<ul>\n<li>a<ul>\n<li>☑ <strong>b</strong></li>\n</ul></li>\n</ul>'],
  ['3. c\n4. d', '<ol start="3">\n<li>c</li>\n<li>d</li>\n</ol>'],
  ['3. Mai\n24. Mai', '<ol start="3">\n<li>Mai</li>\n</ol>\n<ol start="24">\n<li>Mai</li>\n</ol>'],
  ['0. c\n1. d', '<ol start="0">\n<li>c</li>\n<li>d</li>\n</ol>'],
  ['1. c\n1. d', '<ol start="1">\n<li>c</li>\n<li>d</li>\n</ol>'],
  [
    '| a | b |\n|---|:--:|\n| x\\|y | 2 |\n| 3 | 4 | 5 |\n| 6 |',
    '<table><thead><tr><th>a</th><th>b</th><th></th></tr></thead><tbody><tr><td>x|y</td><td>2</td><td></td></tr><tr><td>3</td><td>4</td><td>5</td></tr><tr><td>6</td><td></td><td></td></tr></tbody></table>',
  ],
  ['Agreed\n---\n    - a', '<p>Agreed</p>\n<hr>\n<ul>\n<li>a</li>\n</ul>'],
  ['one<br/>two <b>', '<p>one<br>two &lt;b&gt;</p>'],
  ['![plan](https://elsewhere.example/x)', '<p><a href="https://elsewhere.example/x">plan</a></p>'],
  ['[x](javascript:alert(1))', '<p>x</p>'],
  [
    '(https://example.com/a)로, www.example.com은 https://ko.wikipedia.org/wiki/한국',
    '<p>(<a href="https://example.com/a">https://example.com/a</a>)로, www.example.com은 <a href="https://ko.wikipedia.org/wiki/한국">https://ko.wikipedia.org/wiki/한국</a></p>',
  ],
  ['- 12. 30. 회의\n- [ ] 2026. 1. 5.까지', '<ul>\n<li>12. 30. 회의</li>\n<li>☐ 2026. 1. 5.까지</li>\n</ul>'],
  ['```\n2026. 1. 5.\n```\n2026. 1. 5.', '<pre>2026. 1. 5.</pre>\n<p>2026. 1. 5.</p>'],
  ['[0:05]: 3~4월, **약 10%**로 2~3배', '<p>[0:05]: 3~4월, <strong>약 10%</strong>로 2~3배</p>'],
  ['<img src="https://elsewhere.example/x">', '<pre>&lt;img src=&quot;https://elsewhere.example/x&quot;&gt;</pre>'],
])('%j', async (markdown, html) => {
  expect(await markdownToHtml(markdown)).toBe(html)
})

test('a page is in the language of its text, and its title is no markup', async () => {
  const page = await renderMeetingPdfHtml({
    title: '</title><script>',
    markdown: ' ',
    emptyMessage: '議事録はありません',
  })
  expect(page).not.toContain('<script>')
  expect(page).toContain('<p>議事録はありません</p>')
  const japanese = { title: '会議', markdown: '次の会議は月曜日です。' }
  expect(await renderMeetingPdfHtml(japanese)).toContain('<html lang="ja">')
})

test('a Word file holds the text whole, its lists nested and numbered as written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'docx-'))
  const file = join(folder, 'a.docx')
  const markdown =
    '## 결정\n- [ ] **김 대리** 견적서\u0001\n  - 금요일\n\n3. 셋\n\n| 시간 | 내용 |\n|--|--|\n| 00:05 | 시작\\|끝 |'
  writeFileSync(file, await markdownToDocx(markdown, '주간 & 회의'))
  const partOf = (name: string) => execFileSync('unzip', ['-p', file, `word/${name}.xml`]).toString()
  const paragraphs = [...partOf('document').matchAll(/<w:p>.*?<\/w:p>/gs)].map(([paragraph]) => {
    const level = /<w:ilvl w:val="(\d)"/.exec(paragraph)?.[1] ?? ''
    return level + [...paragraph.matchAll(/<w:t(?: [^>]*)?>([^<]*)/g)].map(([, text]) => text).join('')
  })
  expect(paragraphs).toEqual([
    ...['주간 &amp; 회의', '결정', '0☐ 김 대리 견적서', '1금요일', '0셋', '시간', '내용', '00:05', '시작|끝'],
  ])
  expect(partOf('numbering')).toContain('<w:start w:val="3"/>')
  expect(partOf('styles')).toContain('w:bidi="ko"')
  rmSync(folder, { recursive: true })
})
