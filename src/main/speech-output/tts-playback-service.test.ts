import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import {
  buildEspeakCommand,
  buildMacSayCommand,
  buildWindowsSapiCommand,
  findMacVoice,
  type TTSCommand,
} from './tts-command.ts'
import { TTSPlaybackService } from './tts-playback-service.ts'

test.each([
  [0.5, '90'],
  [1.5, '270'],
  [Number.NaN, '180'],
])("speed %d becomes a Mac's own rate", (speed, rate) => {
  expect(buildMacSayCommand('-x', speed)).toMatchObject({ args: ['-r', rate, '-f', '-'], input: '-x' })
})

test.each([
  ['ko', 'Yuna'],
  ['zh-TW', 'Meijia'],
  ['zh', 'Tingting'],
  ['en', 'Samantha'],
  ['de', 'Eddy (German (Germany))'],
  ['th', undefined],
])('a Mac reads %s in the voice of %s', (language, voice) => {
  const list = `Albert              en_US    # Hello! My name is Albert.
Eddy (German (Germany)) de_DE    # Hallo! Ich heiße Eddy.
Meijia              zh_TW    # 你好，我叫美佳。
Samantha            en_US    # Hello! My name is Samantha.
Tingting            zh_CN    # 你好！我叫婷婷。
Yuna                ko_KR    # 안녕하세요. 제 이름은 유나입니다.
`
  expect(findMacVoice(list, language)).toBe(voice)
})

test.each([
  [1.5, 'ko', '3', 'ko'],
  [4, "en' }", '10', 'en'],
])('on Windows a text is no script, at speed %d', (speed, language, rate, culture) => {
  const text = `'); Remove-Item x; "한글 $(evil)`
  const { args, extraEnv } = buildWindowsSapiCommand(text, speed, language)
  const script = args.at(-1) ?? ''
  expect(extraEnv).toEqual({ VYRA_TTS_TEXT: text })
  expect([/Rate = (\d+)/.exec(script)?.[1], /-like '(.*?)\*'/.exec(script)?.[1]]).toEqual([rate, culture])
  expect(script).not.toContain('evil')
})

test('on Windows an answer is read as a whole, and a blocked voice says why', async () => {
  const { children, service, spoken } = voice('win32')
  const failed = vi.fn()
  service.on('failed', failed)
  const speaking = service.speakSentences(['One.', ' ', 'Two.'])
  await turn()
  children[0]?.emit('close', 1)
  await speaking
  expect(spoken).toHaveLength(1)
  expect(failed.mock.calls).toMatchObject([[{ reason: { key: 'error.powershell' } }]])
})

test('on Linux the text is read in the language of the program, and nobody else can list it', () => {
  const { args, input } = buildEspeakCommand('-x', 2, 'ko')
  expect([args, input]).toEqual([['-v', 'ko', '-s', '350', '--stdin'], '-x'])
})

function voice(platform: NodeJS.Platform = 'linux') {
  const spoken: string[] = []
  const children: (EventEmitter & { kill: () => void })[] = []
  const start = (command: TTSCommand) => {
    spoken.push(command.input ?? '')
    const child = Object.assign(new EventEmitter(), { kill: vi.fn(() => child.emit('close', null)) })
    children.push(child)
    return child as unknown as ChildProcess
  }
  return { spoken, children, service: new TTSPlaybackService(platform, start) }
}
const turn = () => new Promise((resolve) => setImmediate(resolve))

test('texts are spoken in order, and a broken one does not silence the rest', async () => {
  const { spoken, children, service } = voice()
  const first = service.speak('one')
  await service.speak('two')
  await service.speakSentences([' ', 'three'])
  const failed = vi.fn()
  service.on('failed', failed)
  const quiet = service.whenQuiet().then(() => spoken.push('(quiet)'))
  children[0]?.emit('close', 1)
  await turn()
  children[1]?.emit('error', new Error('missing'))
  await turn()
  children[2]?.emit('close', 0)
  await first
  await quiet
  expect(spoken).toEqual(['one', 'two', 'three', '(quiet)'])
  expect(service.isSpeaking).toBe(false)
  expect(failed).toHaveBeenCalledOnce()
})

test('a stop ends only what began before it', async () => {
  const { spoken, children, service } = voice()
  const finished = vi.fn()
  service.on('finished', finished)
  const old = service.speakSentences(['one', 'never'])
  service.stop()
  const next = service.speak('two')
  await old
  expect(finished).not.toHaveBeenCalled()
  children[1]?.emit('close', 0)
  await next
  expect(spoken).toEqual(['one', 'two'])
  expect(finished).toHaveBeenCalledOnce()
})
