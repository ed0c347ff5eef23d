import { expect, test } from 'vitest'
import { chunkTranscriptByLines, splitLongLine, splitTextToFit } from './text-chunking.ts'
import {
  buildTranscriptFromSegments,
  formatTranscriptLines,
  insertTranscriptLines,
  looksTruncatedRewrite,
  parseTranscriptLines,
} from './transcript-lines.ts'

test.each([
  ['[5:03] hello', '[05:03] hello'],
  ['[00:75] x\r', '[01:15] x'],
  ['[00:05][화자 1]text', '[00:05] [화자 1] text'],
  ['[00:05] [ ] x', '[00:05] x'],
  ['[01:00]\n \n[1:23:45] text', '[1:23:45] text'],
  ['[1000:00] text', '[1000:00] text'],
])('%j is written back as %j', (read, written) => {
  expect(formatTranscriptLines(parseTranscriptLines(read))).toBe(written)
})

test('lines are put in where their time belongs', () => {
  const late = parseTranscriptLines('[00:01] late\n[00:09] later')
  const joined = '[00:01] one\n[00:01] late\n[00:05] two\n[00:09] later'
  expect(insertTranscriptLines('[00:01] one\n[00:05] two', late)).toBe(joined)
})

test('a rewrite may lack a fifth of the lines, or half of a text without times', () => {
  const lines = Array.from({ length: 5 }, (_, index) => `[00:0${index}] a`)
  const isCut = (count: number) => looksTruncatedRewrite(lines.join('\n'), lines.slice(0, count).join('\n'))
  expect([4, 3, 0].map(isCut)).toEqual([false, true, true])
  expect(['ab', 'a'].map((output) => looksTruncatedRewrite('abcd', output))).toEqual([false, true])
})

test('a line without a time has that of the mark above it', () => {
  expect(parseTranscriptLines('[01:00]\nnote')).toEqual([
    { timestampMs: 60_000, timed: false, speaker: null, text: 'note' },
  ])
})

test('caption lines become a transcript in their order, none before its start', () => {
  const line = (text: string, timestamp: number) => ({ id: text, text, timestamp, isFinal: true as const })
  const lines = [line(' a ', 15_999), line(' ', 11_000), line('b', 5000), line('c', Number.NaN)]
  expect(buildTranscriptFromSegments(lines, 10_000)).toBe('[00:05] a\n[00:00] b\n[00:00] c')
})

test('pieces end with a sentence, else at a blank, else between characters', () => {
  expect(splitTextToFit('Costs 3.5 now. Then more', 16)).toEqual(['Costs 3.5 now.', 'Then more'])
  expect(splitTextToFit('He said "no." And left', 14)).toEqual(['He said "no."', 'And left'])
  expect(splitTextToFit('aaaa bbbb', 4)).toEqual(['aaaa', 'bbbb'])
  expect(splitTextToFit('a😀😀', 2)).toEqual(['a', '😀', '😀'])
  expect(splitTextToFit('네。그래요', 3)).toEqual(['네。', '그래요'])
  expect(splitTextToFit('  ', 0)).toEqual([])
})

test('a long line keeps its time and speaker in every piece', () => {
  const head = '[00:05] [화자 1] '
  expect(splitLongLine(`${head}one two three four`, head.length * 2)).toEqual([`${head}one two three`, `${head}four`])
  expect(chunkTranscriptByLines('[00:01] a\n\n[00:02] b\n[00:03] c', 20)).toEqual(['[00:01] a\n[00:02] b', '[00:03] c'])
})
