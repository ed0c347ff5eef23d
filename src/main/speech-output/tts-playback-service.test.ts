import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { buildMacSayCommand, buildWindowsSapiCommand, type TTSCommand } from './tts-command.ts'
import { TTSPlaybackService } from './tts-playback-service.ts'

test.each([
  [0.5, '90', -2],
  [1, '180', 0],
  [1.5, '270', 3],
  [4, '720', 10],
  [Number.NaN, '180', 0],
])("speed %d becomes each system's own rate", (speed, macRate, windowsRate) => {
  expect(buildMacSayCommand('-x', speed).args).toEqual(['-r', macRate, '--', '-x'])
  expect(buildWindowsSapiCommand('x', speed).args.at(-1)).toContain(`.Rate = ${windowsRate}\n`)
})

test('the text never stands in the script', () => {
  const text = `"; Remove-Item x; '\n$(evil)`
  const command = buildWindowsSapiCommand(text, 1)
  expect(command.args.join(' ')).not.toContain('evil')
  expect(command.extraEnv).toEqual({ VYRA_TTS_TEXT: text })
})

function voice() {
  const spoken: string[] = []
  const children: (EventEmitter & { kill: () => void })[] = []
  const start = (command: TTSCommand) => {
    spoken.push(command.args.at(-1) ?? '')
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
  children[0]?.emit('close', 1)
  await turn()
  children[1]?.emit('error', new Error('missing'))
  await turn()
  children[2]?.emit('close', 0)
  await first
  expect(spoken).toEqual(['one', 'two', 'three'])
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
