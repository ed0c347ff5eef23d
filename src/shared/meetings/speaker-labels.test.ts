import { expect, test } from 'vitest'
import { applySpeakerLabels } from './speaker-labels.ts'
import { formatPyannoteSpeakerLabel, formatTranscriptLines, parseTranscriptLines } from './transcript-lines.ts'

const turn = (speaker: number, start: number, end: number) => ({ speaker: `SPEAKER_0${speaker}`, start, end })
const label = (transcript: string, turns: ReturnType<typeof turn>[]) =>
  formatTranscriptLines(
    applySpeakerLabels(parseTranscriptLines(transcript), turns, (id) => formatPyannoteSpeakerLabel(id, 'Person')),
  )

test('a line in which several speak becomes one for each, and what nobody says keeps its name', () => {
  const transcript = [
    '[00:00] [Person 9] Good morning everyone. Hello! Can you all hear me, or is it too quiet?',
    '[00:08] Loud and clear.',
    'a note',
    '[00:40] [Kim] Bye.',
  ]
  const turns = [turn(0, 0.2, 1.8), turn(1, 2.1, 2.6), turn(0, 2.9, 5.9), turn(1, 8.4, 9.6)]
  const labelled = label(transcript.join('\n'), turns)
  expect(labelled.split('\n')).toEqual([
    '[00:00] [Person 1] Good morning everyone.',
    '[00:02] [Person 2] Hello!',
    '[00:02] [Person 1] Can you all hear me, or is it too quiet?',
    '[00:08] [Person 2] Loud and clear.',
    'a note',
    '[00:40] [Kim] Bye.',
  ])
  expect(label(labelled, turns)).toBe(labelled)
})

test('a short answer is found although whole seconds put it into the turn before', () => {
  const turns = [turn(0, 0.3, 5.9), turn(1, 6.1, 6.5), turn(0, 6.8, 9.5)]
  expect(
    label(
      '[00:00] 그럼 다음 주 수요일까지 모두 끝낼 수 있을까요?\n[00:06] 네.\n[00:06] 좋습니다, 그렇게 하겠습니다.',
      turns,
    ),
  ).toBe(
    '[00:00] [Person 1] 그럼 다음 주 수요일까지 모두 끝낼 수 있을까요?\n[00:06] [Person 2] 네.\n[00:06] [Person 1] 좋습니다, 그렇게 하겠습니다.',
  )
})
