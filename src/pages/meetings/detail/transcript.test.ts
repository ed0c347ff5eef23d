import { expect, test } from 'vitest'
import type { SaveOutcome } from '../answers.ts'
import { resolveSpeakerColorIndex } from '../speaker-style.ts'
import { buildTimeline, nearestItemIndex } from './timeline.ts'
import { MeetingTranscriptModel } from './transcript-model.ts'
import { applyTranscriptSegmentEdit } from './transcript-segments.ts'

const RAW = '[5:07] one\n\n[06:00]\n[06:30] [Kim] two\nuntimed'

test.each([
  [
    'one line, in the canonical form of all',
    'seg-1',
    ' more \r\n  words ',
    '[05:07] one\n[06:30] [Kim] more words\nuntimed',
  ],
  ['leading zeros', 'seg-002', 'last', '[05:07] one\n[06:30] [Kim] two\nlast'],
  ['a blank text', 'seg-1', ' \n ', null],
  ['the same text', 'seg-1', ' two\n', null],
  ['a line that is not there', 'seg-3', 'x', null],
  ['a wrong name', 'seg-1a', 'x', null],
])('an edit changes %s', (_, id, text, expected) => {
  expect(applyTranscriptSegmentEdit(RAW, id, text)).toBe(expected)
})

test('an edit finds its line again when others came before it meanwhile', () => {
  const before = { timestamp: 5000, text: 'old' }
  const edit = (transcript: string) => applyTranscriptSegmentEdit(transcript, 'seg-0', 'mine', before)
  expect(edit('[00:05] new\n[00:05] old')).toBe('[00:05] new\n[00:05] mine')
  expect(edit('[00:01] new\n[00:05] polished')).toBe('[00:01] new\n[00:05] mine')
})

test.each([
  ['SPEAKER_00', 0],
  ['speaker_01', 1],
  ['SPEAKER_05', 0],
  ['화자 1', 0],
  ['화자 6', 0],
  ['Guest 05', 0],
  ['Team 0', 0],
  ['Speaker 2', 1],
  ['abc', 1],
  ['사회자', 1],
  [' ', 0],
])('"%s" has colour %i', (label, index) => expect(resolveSpeakerColorIndex(label)).toBe(index))

function modelWithSaves() {
  const saves: { text: string; answer: (outcome: SaveOutcome) => void }[] = []
  const save = (text: string) => new Promise<SaveOutcome>((answer) => saves.push({ text, answer }))
  return { model: new MeetingTranscriptModel('[00:01] a\n[00:02] b', null, save), saves }
}

test('a failed save takes its own edit back, but not a later one', async () => {
  const { model, saves } = modelWithSaves()
  const first = model.editSegment('seg-0', 'A')
  expect(model.getState().edited).toBe('[00:01] A\n[00:02] b')
  const second = model.editSegment('seg-1', 'B')
  saves[0]?.answer({ ok: false, error: { code: 703, message: 'full' } })
  expect(await first).toEqual({ status: 'failed', error: { code: 703, message: 'full' } })
  expect(model.getState().edited).toBe('[00:01] A\n[00:02] B')
  saves[1]?.answer({ ok: false, error: { code: 703, message: 'full' } })
  await second
  expect(model.getState().edited).toBe('[00:01] A\n[00:02] b')
  model.setView('raw')
  expect(await model.editSegment('seg-0', 'x')).toEqual({ status: 'skipped', reason: 'read-only-view' })
  expect(saves).toHaveLength(2)
  // Another device took its changes back while the raw text was looked at.
  model.replaceTranscript('[00:01] a', '[00:01] a')
  expect(model.getState().view).toBe('edited')
})

test('notes stand between the lines, and a citation leads to the nearest of what is shown', () => {
  const lines = [
    { id: 'seg-0', timestamp: 0, text: 'a', speaker: 'Kim' },
    { id: 'seg-1', timestamp: 10_000, text: 'b', speaker: 'Lee' },
  ]
  const memos = [{ id: 'memo', sessionId: '', content: 'm', timestampMs: 10_000, createdAt: 0 }]
  const all = buildTimeline(lines, memos, null)
  expect(all.map(({ id }) => id)).toEqual(['seg-0', 'seg-1', 'memo'])
  expect(nearestItemIndex(all, 5000)).toBe(0)
  expect(nearestItemIndex(all, 11_000)).toBe(1)
  expect(nearestItemIndex(buildTimeline(lines, memos, 'Kim'), 11_000)).toBe(1)
  expect(nearestItemIndex(all, null)).toBe(-1)
})
