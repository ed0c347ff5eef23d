import { describe, expect, test } from 'vitest'
import {
  chooseOcrScale,
  clampRect,
  parseOcrEngineOutput,
  type ScreenOcrResult,
  wordsInRect,
} from './recognised-text.ts'
import { buildSearchablePdfHtml } from './searchable-pdf.ts'
import { detectLinks, joiner, nearestWordIndex, selectionHighlightRects, selectionText } from './text-selection.ts'

type Word = [text: string, x: number, width: number]

/** Lines of words 10 pixels high, 30 pixels apart. */
function read(...lines: Word[][]): ScreenOcrResult {
  const words = (line: Word[], y: number) => line.map(([t, x, w]) => ({ t, x, y, w, h: 10 }))
  const result = parseOcrEngineOutput({ lines: lines.map((line, index) => ({ words: words(line, index * 30) })) })
  if (!result) throw new Error('The lines are wrong')
  return result
}

test('keeps what an engine read well, and tells a broken answer from an empty screen', () => {
  const box = { x: 0, y: 0, w: 5, h: 5 }
  const broken = [{ t: '', ...box }, { t: 'flat', ...box, w: 0 }, { t: 'text', ...box, x: '12' }, null]
  expect(
    parseOcrEngineOutput({
      lang: 'ko',
      lines: [{ words: broken }, 'no line', { words: [...broken, { t: 'A', ...box }] }],
    }),
  ).toEqual({
    language: 'ko',
    lines: [{ x: 0, y: 0, width: 5, height: 5, start: 0, count: 1 }],
    words: [{ text: 'A', x: 0, y: 0, width: 5, height: 5, line: 0, index: 0 }],
  })
  expect(parseOcrEngineOutput({ lines: [] })).toEqual({ language: '', lines: [], words: [] })
  for (const wrong of [null, [], { lines: {} }, {}]) expect(parseOcrEngineOutput(wrong)).toBeNull()
})

test('an area is widened to whole pixels and cut to the picture', () => {
  const bounds = { width: 100, height: 100 }
  expect(clampRect({ x: -8, y: -8, width: 20, height: 20 }, bounds)).toEqual({ x: 0, y: 0, width: 12, height: 12 })
  expect(clampRect({ x: 10.2, y: 5.7, width: 0.3, height: 0.2 }, bounds)).toEqual({ x: 10, y: 5, width: 1, height: 1 })
  expect(clampRect({ x: 120, y: 0, width: 20, height: 20 }, bounds)).toBeNull()
})

test.each([
  [1920, 1, 2],
  [1920, 1.5, 1.33],
  [3840, 2.5, 1],
  [7680, 1, 1.3],
  [6144, 1, 1.62],
  [15_000, Number.NaN, 0.66],
  [0, 1, 1],
])('a picture %i pixels wide at display scale %f is enlarged %f times', (width, displayScale, expected) => {
  expect(chooseOcrScale(width, width / 2, displayScale, 10_000)).toBe(expected)
})

describe('selecting', () => {
  test('an area takes the words whose middle it holds', () => {
    const result = read([['word', 0, 10]])
    expect(wordsInRect(result, { x: 5, y: 0, width: 20, height: 10 })).toEqual([0])
    expect(wordsInRect(result, { x: 6, y: 0, width: 20, height: 10 })).toEqual([])
  })

  test('a drag into the margin goes on with the nearest line', () => {
    const result = read(
      [['a', 0, 100]],
      [
        ['b', 0, 20],
        ['c', 30, 20],
      ],
    )
    expect(nearestWordIndex(result, { x: -50, y: 35 })).toBe(1)
    expect(nearestWordIndex(result, { x: 80, y: 24 })).toBe(2)
    expect(nearestWordIndex(result, { x: 80, y: 23 })).toBe(0)
    expect(nearestWordIndex(read(), { x: 0, y: 0 })).toBeNull()
  })

  test('words are joined as their script wants it, in reading order and once each', () => {
    const result = read(
      [
        ['회의', 0, 20],
        ['자료', 23, 20],
        ['www.', 50, 20],
        ['example', 71, 32],
        ['.com', 103, 20],
      ],
      [
        ['漢字', 0, 20],
        ['かな', 40, 20],
      ],
      [['文', 0, 10]],
    )
    const all = [7, 0, 1, 2, 3, 4, 5, 6, 3, -1, 2.5, 99]
    expect(selectionText(result, all)).toBe('회의 자료 www.example.com\n漢字かな\n文')
    expect(selectionText(result, all, { singleLine: true })).toBe('회의 자료 www.example.com 漢字かな文')
    expect(selectionHighlightRects(result, [1, 0, 3, 5])).toEqual([
      { x: 0, y: 0, width: 43, height: 10 },
      { x: 71, y: 0, width: 32, height: 10 },
      { x: 0, y: 30, width: 20, height: 10 },
    ])
  })

  test.each([
    ['report.', 'Thank', 0.3, ' '],
    ['paid', '$5', 0.25, ' '],
    ['docs.', 'example.com/a', 0.15, ''],
    ['C:', '\\Users', 0.15, ''],
    ['two', 'words', 0.15, ' '],
    ['one', 'word', 0.05, ''],
  ])('between "%s" and "%s" a gap of %f is "%s"', (before, after, gap, expected) => {
    expect(joiner(before, after, gap)).toBe(expected)
  })

  test.each([
    ['See (www.example.com/a).', ['https://www.example.com/a']],
    ['http://a.org, write to me@example.com or http://a.org', ['mailto:me@example.com', 'http://a.org']],
    ['주소https://example.com/글', ['https://example.com/글']],
    ['xhttps://example.com www.x', []],
  ])('finds the links in "%s"', (text, links) => {
    expect(detectLinks(text)).toEqual(links)
  })
})

test('recognised text is never markup in the page that is printed', () => {
  const { words } = read([
    ['<b>&"', 1.25, 20],
    [' ', 30, 5],
  ])
  const page = buildSearchablePdfHtml({ imageDataUrl: 'data:,', width: 60.4, height: 10, words, language: '"><x>' })
  expect(page).toContain(
    '<text x="1.3" y="8.2" font-size="9.0" textLength="20.0" lengthAdjust="spacingAndGlyphs">&lt;b&gt;&amp;&quot;</text></svg>',
  )
  expect(page).toContain('lang="&quot;&gt;&lt;x&gt;"')
  expect(page).toContain('size:60px 10px')
})
