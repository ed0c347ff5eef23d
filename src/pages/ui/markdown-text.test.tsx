import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'

vi.stubGlobal('window', { desktopApi: {} })
const { MarkdownText } = await import('./markdown-text.tsx')

test.each([
  ['3~4월에 10~15%, ~~취소~~', '3~4월에 10~15%, <del>취소</del>'],
  [
    '**결정(안)**은 **10%**로, これは**「重要」**です',
    '<strong>결정(안)</strong>은 <strong>10%</strong>로, これは<strong>「重要」</strong>です',
  ],
  ['2026. 12. 28. (월)\n회의실 3<br>\n끝', '2026. 12. 28. (월)<br/>\n회의실 3<br/>\n끝'],
  ['[12:34]: Agreed\n\n[12:34]', '[12:34]: Agreed'],
  ['Schüler*innen und Lehrer*innen, 5*3*2, `5*3*2`', 'Schüler*innen und Lehrer*innen, 5*3*2, <code>5*3*2</code>'],
  ['これは*重要*です。', 'これは<em>重要</em>です。'],
  ['The *Titanic*, **N**orth `\\d\\.`', 'The <em>Titanic</em>, <strong>N</strong>orth <code>\\d\\.</code>'],
])('%j is shown as its writer meant it', (markdown, html) => {
  expect(renderToStaticMarkup(<MarkdownText content={markdown} />)).toContain(`<p>${html}</p>`)
})
