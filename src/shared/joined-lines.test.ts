import { expect, test } from 'vitest'
import { joinLines } from './joined-lines.ts'

test.each([
  ['neighbours', 'call|write|', 'call Ann|write|', 'call|write it|', 'call Ann|write it|'],
  ['the same tick, and a line of one', '[ ] call|end', '[x] call|end', 'new|[x] call|end', 'new|[x] call|end'],
  [
    'the same tick, and a line that took an empty one away',
    '|[ ] call|end',
    '|[x] call|end',
    '[x] call|new|end',
    '|[x] call|new|end',
  ],
  ['a line that one removed and the other changed', 'a|b|c', 'a|c', 'a|B|c', 'a|B|c'],
  ['what both wrote on the empty last line', 'a|', 'a|mine', 'a|theirs', 'a|theirs|mine'],
  ['paragraphs that both added', 'a', 'a||mine', 'a||theirs', 'a||theirs||mine'],
  ['a line that both changed', 'a|b|c', 'a|mine|c', 'A|theirs|c', 'A|mine|c'],
])('joins %s', (_, earlier, own, other, joined) => {
  const text = (lines: string) => lines.replaceAll('|', '\n')
  expect(joinLines(earlier.split('|'), text(own), text(other))).toBe(text(joined))
})

test('joins long transcripts with many changes at once', () => {
  const lines = Array.from({ length: 8000 }, (_, index) => `[${index}] Speaker 1: said`)
  const named = lines.map((line) => line.replace('Speaker 1', 'Ann'))
  const longer = lines.toSpliced(4000, 1, '[4000] Speaker 1: meant', 'more')
  const from = performance.now()
  const joined = joinLines(lines, named.join('\n'), longer.join('\n')).split('\n')
  expect(performance.now() - from).toBeLessThan(1000)
  expect(joined).toEqual(named.toSpliced(4000, 0, '[4000] Speaker 1: meant', 'more'))
})
