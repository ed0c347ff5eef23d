import { BrowserWindow, session } from 'electron'
import { expect, test, vi } from 'vitest'
import { setMainWindow } from '../ipc/main-window-reference.ts'
import { limitPages } from './session-policy.ts'

test('pages get the microphone, the screen and the way into the clipboard, where they are used', () => {
  const setHandler = vi.spyOn(session.defaultSession, 'setPermissionRequestHandler')
  limitPages()
  const [main, popup] = [new BrowserWindow(), new BrowserWindow()]
  setMainWindow(main)
  const allowed = ({ webContents }: BrowserWindow) =>
    [
      ['media', 'audio'],
      ['media', 'video'],
      ['display-capture'],
      ['clipboard-sanitized-write'],
      ['clipboard-read'],
      ['geolocation'],
      ['notifications'],
    ].filter(([permission = '', ...mediaTypes]) => {
      const answer = vi.fn()
      setHandler.mock.lastCall?.[0]?.(webContents, permission as 'media', answer, { mediaTypes } as never)
      return answer.mock.lastCall?.[0]
    })
  expect(allowed(main)).toEqual([['media', 'audio'], ['display-capture'], ['clipboard-sanitized-write']])
  expect(allowed(popup)).toEqual([['clipboard-sanitized-write']])
})
