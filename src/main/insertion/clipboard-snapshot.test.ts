import { ClipboardItem, clipboard } from 'electron'
import { expect, test } from 'vitest'
import { captureClipboard, planClipboardRestore, shellClipboardPort } from './clipboard-snapshot.ts'

const raw = (name: string) => `electron application/osclipboard;format="${name}"`

test.each([
  ['an X display', ['text/plain', raw('TARGETS'), raw('UTF8_STRING'), raw('text/plain;charset=utf-8')], []],
  ['a Mac', ['text/plain', raw('NSStringPboardType'), raw('public.utf16-external-plain-text'), raw('dyn.ah62')], []],
  ['a Mac, with a further format', ['text/plain', raw('com.apple.webarchive')], [raw('com.apple.webarchive')]],
])('a text copied on %s can go back whole', async (_, types, custom) => {
  await clipboard.write([new ClipboardItem(Object.fromEntries(types.map((type) => [type, 'words'])))])
  expect(planClipboardRestore(await captureClipboard(shellClipboardPort()))).toMatchObject({ kind: 'write', custom })
})

test.each(['org.nspasteboard.ConcealedType', 'x-kde-passwordManagerHint'])(
  'a password marked by %s is left alone',
  async (mark) => {
    await clipboard.write([new ClipboardItem({ 'text/plain': 'hunter2', [raw(mark)]: 'secret' })])
    expect(planClipboardRestore(await captureClipboard(shellClipboardPort()))).toMatchObject({ kind: 'unrestorable' })
  },
)

test('clipboard managers are asked to keep nothing that is there for a moment only', async () => {
  await shellClipboardPort().writePassing('a dictated text')
  expect(await clipboard.readText()).toBe('a dictated text')
  expect((await clipboard.read())[0]?.types).toContain(raw('x-kde-passwordManagerHint'))
})
