import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readFocusedField } from '../speech-engine/focus/focused-field.ts'
import { type AccessibleDesktop, openAccessibleDesktop } from './support/accessible-desktop.ts'
import { type Display, openDisplay, until } from './support/display.ts'

let display: Display
let desktop: AccessibleDesktop

const openDesktop = async () => {
  desktop = await openAccessibleDesktop(display)
  for (const [name, value] of Object.entries(desktop.environment)) vi.stubEnv(name, value)
}
beforeAll(async () => {
  display = await openDisplay()
  await openDesktop()
})
afterAll(async () => {
  await desktop.stop()
  await display.stop()
})

/** Programs tell their news a moment after the key stroke. */
async function reads(expected: Record<string, unknown>) {
  let last: Record<string, unknown> = {}
  await until('the reading', async () => {
    last = await readFocusedField()
    return Object.entries(expected).every(([name, value]) => last[name] === value)
  }).catch(() => expect(last).toMatchObject(expected))
  return last
}

test('an editor gives its text, caret and selection, counted as this program counts', async () => {
  const editor = await desktop.openEditor('안녕하세요 😀\n세계')
  const field = await reads({ text: '안녕하세요 😀\n세계', caretOffset: 0, isEditable: true, hasSelection: false })
  expect(field).toMatchObject({
    isPassword: false,
    processId: editor.pid,
    windowTitle: expect.stringMatching(/Mousepad/),
  })
  await display.press('ctrl+End')
  const atEnd = await reads({ caretOffset: 11 })
  expect(atEnd.caretRect).toMatchObject({ height: expect.any(Number) })
  await display.press('shift+Left')
  await reads({ hasSelection: true, caretOffset: 10, selectedText: '계' })
})

test('a web page gives its fields, an editor of many paragraphs included, and never a password', async () => {
  const page = `<title>Fields</title><style>.hint::before { content: 'Write here'; float: left; height: 0 }</style>
    <input id=entry type=password value=secret autofocus><input id=contact type=email>
    <div contenteditable class=not-empty><p>erste <em>Zeile</em> hier</p><p>zweite <b>fett</b>, <strong>auch</strong></p></div>
    <div contenteditable><p class=hint><br></p></div>`
  await desktop.openPage('Fields', page)
  const password = await reads({ isPassword: true })
  expect(JSON.stringify(password)).not.toContain('secret')
  expect(password).toMatchObject({ controlId: 'entry' })
  await display.press('Tab')
  await reads({ controlId: 'contact email' })
  await display.press('Tab', 'Down', 'End')
  await reads({ isPassword: false, isEditable: true, text: 'erste Zeile hier\nzweite fett, auch', caretOffset: 34 })
  await display.press('Tab')
  await reads({ isEditable: true, text: '', caretOffset: 0 })
})

test('a program that tells nothing leaves no other one’s text behind', async () => {
  await desktop.open('^silent$', 'xterm', '-T', 'silent')
  expect(await reads({ isEditable: false })).not.toHaveProperty('text')
})

test('a program that hangs hides no other one', async () => {
  const hanging = await desktop.openEditor('hangs')
  await reads({ text: 'hangs' })
  hanging.kill('SIGSTOP')
  try {
    expect(await readFocusedField()).toMatchObject({ available: false })
    await desktop.openEditor('works')
    await reads({ text: 'works' })
  } finally {
    hanging.kill('SIGCONT')
  }
})

test('a desktop’s accessibility bus that was started anew is found again', async () => {
  await desktop.stop()
  await openDesktop()
  await desktop.openEditor('wieder da')
  await reads({ text: 'wieder da' })
})
