import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { buildEspeakCommand, buildMacSayCommand, buildWindowsSapiCommand, type TTSCommand } from './tts-command.ts'
import { TTSPlaybackService } from './tts-playback-service.ts'

test.each([
  [0.5, '90', -2],
  [1, '180', 0],
  [1.5, '270', 3],
  [4, '720', 10],
  [Number.NaN, '180', 0],
])("speed %d becomes each system's own rate", (speed, macRate, windowsRate) => {
  expect(buildMacSayCommand('-x', speed)).toMatchObject({ args: ['-r', macRate, '-f', '-'], input: '-x' })
  expect(buildWindowsSapiCommand('x', speed).args.at(-1)).toContain(`.Rate = ${windowsRate}\n`)
})

test('the text never stands in the script', () => {
  const text = `"; Remove-Item x; '\n$(evil)`
  const command = buildWindowsSapiCommand(text, 1)
  expect(command.args.join(' ')).not.toContain('evil')
  expect(command.extraEnv).toEqual({ VYRA_TTS_TEXT: text })
})

test('on Linux the text is read in the language of the program, and nobody else can list it', () => {
  const { args, input } = buildEspeakCommand('-x', 2, 'ko')
  expect([args, input]).toEqual([['-v', 'ko', '-s', '350', '--stdin'], '-x'])
})

function voice() {
  const spoken: string[] = []
  const children: (EventEmitter & { kill: () => void })[] = []
  const start = (command: TTSCommand) => {
    spoken.push(command.input ?? '')
    const child = Object.assign(new EventEmitter(), { kill: vi.fn(() => child.emit('close', null)) })
    children.push(child)
    return child as unknown as ChildProcess
  }
  return { spoken, children, service: new TTSPlaybackService('darwin', start) }
}
const turn = () => new Promise((resolve) => setImmediate(resolve))

test('texts are spoken in order, and a broken one does not silence the rest', async () => {
  const { spoken, children, service } = voice()
  const first = service.speak('one')
  await service.speak('two')
  await service.speakSentences([' ', 'three'])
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
