import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeScript } from '../../speech-engine/script.ts'
import { hearNumbers, readNumbers, speakNumbers, type Utterance } from '../../speech-engine/spoken-numbers.ts'
import { pcmToWav } from '../../src/main/audio/wav.ts'
import type { MeetingSessionDetail } from '../../src/shared/meetings/meetings.ts'
import { until } from './display.ts'
import { ask, type Program, startProgram } from './program.ts'
import { pretendSpeechModel } from './stand-ins.ts'

/** A meeting room in which somebody counts aloud, so that each word that gets lost is missed. */
export function prepareMeetingRoom(folder: string, utterances: Iterable<Utterance>) {
  const dataFolder = join(folder, 'data')
  const microphone = join(folder, 'microphone.wav')
  const script = join(folder, 'engine.json')
  writeFileSync(microphone, pcmToWav(speakNumbers(utterances)))
  writeScript(script, { hearsNumbers: true })
  pretendSpeechModel(dataFolder)
  return {
    dataFolder,
    start: async () => {
      const program = await startProgram({
        dataFolder,
        settings: { language: 'en', onboardingCompleted: true },
        environment: { MICROPHONE_WAV: microphone, SPEECH_ENGINE_SCRIPT: script },
      })
      await until('the speech engine', () => program.output().includes('Sidecar 헬스체크 성공'))
      return program
    },
    soundOf: (sessionId: string) => readFileSync(join(dataFolder, 'meeting-audio', `${sessionId}.wav`)).subarray(44),
  }
}

export const getMeeting = (program: Program, sessionId: string) =>
  ask<MeetingSessionDetail>(program, 'meetingMode.getSession', { sessionId })

export const numbersIn = (sound: Uint8Array) =>
  readNumbers(
    hearNumbers(sound)
      .map(({ text }) => text)
      .join(' '),
  )
