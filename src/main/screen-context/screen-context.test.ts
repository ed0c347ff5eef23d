import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { ClipboardItem, clipboard } from 'electron'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { resetDesktop, setDisplays } from '../../../desktop-stand-in/steering.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { isTerminalHost } from '../../shared/typing/applications.ts'
import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import { setFieldReader } from '../insertion/focused-place.ts'
import { ScreenContextService } from './screen-context-service.ts'
import { UiaContextService } from './uia-context-service.ts'

vi.mock('../speech-engine/engine-key.ts', () => ({ engineFetch: fetch }))
const keys = vi.hoisted(() => ({ areReleased: true }))
vi.mock('../system/key-state.ts', () => ({
  waitForModifiersReleased: async () => keys.areReleased,
  PASTE_RELEASE_WAIT_MS: 0,
}))
beforeEach(() => {
  resetDesktop()
  keys.areReleased = true
})

describe('the selected text', () => {
  const capture = async (selection: string, appName = 'Editor') => {
    const copy = vi.fn(async () => {
      if (selection) await clipboard.writeText(selection)
    })
    const foreground = { current: async () => ({ appName, windowTitle: 'Notes' }) }
    const { context } = await new ScreenContextService({ foreground, copy }).captureContext()
    return { text: context.selectedText, copied: copy.mock.calls.length === 1, after: await clipboard.readText() }
  }

  test('is copied, and the clipboard comes back', async () => {
    await clipboard.writeText('mine')
    expect(await capture('a selection')).toEqual({ text: 'a selection', copied: true, after: 'mine' })
    expect(await capture(' \n')).toEqual({ text: null, copied: true, after: 'mine' })
    expect(await capture('')).toEqual({ text: null, copied: true, after: 'mine' })
  })

  test.each([
    { isSelected: false, copied: 'a line of the editor', text: null },
    { isSelected: null, copied: 'a line of the editor\n', text: null, appName: 'Code' },
    { isSelected: null, copied: 'a line that was chosen\n', text: 'a line that was chosen\n' },
    { isSelected: null, copied: 'two\nlines\n', text: 'two\nlines\n', appName: 'Code' },
    { isSelected: true, copied: 'a line that was chosen\n', text: 'a line that was chosen\n' },
  ])(
    'for a command is what the field says, else what is copied: %o',
    async ({ isSelected, copied, text, appName = 'Notes' }) => {
      const foreground = { current: async () => ({ appName, windowTitle: null }) }
      const service = new ScreenContextService({ foreground, copy: () => clipboard.writeText(copied) })
      expect(await service.captureSelectedText({ mustKnow: true, isSelected })).toBe(text)
    },
  )

  test('for a command ends as a web page pastes it, where each paragraph is copied with an empty line', async () => {
    const capture = (html?: string) => {
      const copied = { 'text/plain': 'One.\n\nTwo.\n\n', ...(html && { 'text/html': html }) }
      const service = new ScreenContextService({ copy: () => clipboard.write([new ClipboardItem(copied)]) })
      return service.captureSelectedText({ mustKnow: true, isSelected: true })
    }
    expect(await capture('<p>One.</p><p>Two.</p>')).toBe('One.\n\nTwo.\n')
    expect(await capture()).toBe('One.\n\nTwo.\n\n')
  })

  test('for a command is waited for where a busy page copies it late, and its absence is no “nothing”', async () => {
    await clipboard.writeText('mine')
    const capture = (copied: string) => {
      const copy = async () => void setTimeout(() => copied && clipboard.writeText(copied), 400)
      return new ScreenContextService({ copy }).captureSelectedText({ mustKnow: true, isSelected: true })
    }
    expect([await capture('late'), await clipboard.readText()]).toEqual(['late', 'mine'])
    await expect(capture('')).rejects.toMatchObject({ code: ErrorCode.ContextSelectedTextFailed })
  })

  test('for a command is missed where there may be some, and the clipboard can’t be borrowed', async () => {
    await clipboard.write([new ClipboardItem({ 'x-files': 'a', 'x-more-files': 'b' })])
    const copy = vi.fn(async () => {})
    const capture = (isSelected: boolean | null) =>
      new ScreenContextService({ copy }).captureSelectedText({ mustKnow: true, isSelected })
    expect(await capture(false)).toBeNull()
    for (const isSelected of [true, null]) {
      await expect(capture(isSelected)).rejects.toMatchObject({ reason: { key: 'error.selectionClipboard' } })
    }
    expect(copy).not.toHaveBeenCalled()
  })

  test('is left alone where a copy could do harm', async () => {
    await clipboard.writeText('mine')
    const untouched = { text: null, copied: false, after: 'mine' }
    expect(await capture('x', 'cmd.exe')).toEqual(untouched)
    keys.areReleased = false
    expect(await capture('x')).toEqual(untouched)
    keys.areReleased = true
    setFieldReader(async () => ({ available: true, controlType: 'terminal' }) as FocusSnapshot)
    expect(await capture('x', 'Code')).toEqual(untouched)
    setFieldReader(async () => null)
    await clipboard.write([new ClipboardItem({ 'text/plain': 'mine', 'x-cells': 'c' })])
    expect(await capture('x')).toEqual(untouched)
  })
})

test('the model is told what is known, and nothing when nothing is', () => {
  const service = new ScreenContextService()
  const context = { appName: 'Editor', windowTitle: null, selectedText: null, capturedAt: 0 }
  expect(service.buildContextPrompt(context)).toBe('[컨텍스트]\n활성 앱: Editor\n')
  expect(service.buildContextPrompt({ ...context, selectedText: 'a\nb' })).toBe(
    '[컨텍스트]\n활성 앱: Editor\n선택된 텍스트:\na\nb\n',
  )
  expect(service.buildContextPrompt({ ...context, appName: null })).toBe('')
  expect([isTerminalHost('WindowsTerminal.EXE'), isTerminalHost(null)]).toEqual([true, false])
})

test('the focused field is read in one request, and left in peace after failures', async () => {
  let answer: Record<string, unknown> = { available: false }
  let requests = 0
  const server = createServer((_, response) => {
    requests += 1
    response.end(JSON.stringify(answer))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const service = new UiaContextService(async () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`)

  let now = 0
  for (const wait of [300, 600, 1200, 2500, 2500]) {
    expect(await service.getSnapshot(now)).toMatchObject({ available: false, reason: 'unavailable' })
    expect([service.isAvailable(now + wait - 1), service.isAvailable(now + wait)]).toEqual([false, true])
    now += wait
  }
  answer = {
    available: true,
    isPassword: true,
    isEditable: 'true',
    text: 'secret',
    textSource: 'value',
    caretOffset: 3,
  }
  const both = await Promise.all([service.getSnapshot(now), service.getSnapshot(now)])
  expect(requests).toBe(6)
  expect(both[0]).toBe(both[1])
  expect(both[0]).toMatchObject({ isEditable: false, text: '', textSource: 'none', caretOffset: null, capturedAt: now })

  // A button that shows the password turns its field into an ordinary one.
  const elementRect = { x: 10, y: 10, width: 200, height: 30 }
  const field = { available: true, isEditable: true, text: 'secret', textSource: 'value', elementRect }
  const textOf = async (reading: Record<string, unknown>) => {
    answer = reading
    return (await service.getSnapshot(now)).text
  }
  expect(await textOf(field)).toBe('secret')
  expect(await textOf({ ...field, isPassword: true })).toBe('')
  expect(await textOf(field)).toBe('')
  const other = { ...field, elementRect: { ...elementRect, y: 50 } }
  expect(await textOf(other)).toBe('secret')
  expect(await textOf({ ...other, controlName: '새 비밀번호' })).toBe('')
  expect(await textOf({ ...field, isPassword: true, controlId: 'entry', windowTitle: 'Bank' })).toBe('')
  expect(await textOf({ ...other, controlId: 'entry', windowTitle: '(1) Bank' })).toBe('')
  for (const controlId of ['login-password', 'userPw', 'PW2_confirm', 'mb_pass']) {
    expect(await textOf({ ...other, controlId }), controlId).toBe('')
  }
  expect(await textOf({ ...other, controlId: 'compass passenger' })).toBe('secret')
  expect(await textOf({ ...other, controlName: 'Password rules', textSource: 'text' })).toBe('secret')
  // Web editors keep blanks at the end by writing them so.
  expect(await textOf({ ...other, text: 'Ça va\u00a0? Oui.\u00a0\nI see.\u00a0' })).toBe('Ça va\u00a0? Oui. \nI see. ')

  setDisplays({ scaleFactor: 2 })
  const caretOf = async (arePlacesEnlarged?: boolean) => {
    answer = { ...field, caretRect: elementRect, arePlacesEnlarged }
    return (await service.getSnapshot(now)).caretRect
  }
  expect(await caretOf(false)).toEqual({ x: 20, y: 20, width: 400, height: 60 })
  expect([await caretOf(true), await caretOf()]).toEqual([elementRect, elementRect])

  requests = 6
  answer = { available: false, reason: 'uiautomation-missing' }
  await service.getSnapshot(now)
  expect(await service.getSnapshot(now + 299_999)).toMatchObject({ reason: 'uiautomation-missing' })
  expect(requests).toBe(7)
})
