import { expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { KeyboardPort } from '../system/synthetic-keys.ts'
import type { ClipboardPayload, ClipboardPort } from './clipboard-snapshot.ts'
import type { FieldEdit, FieldEditor } from './field-editor.ts'
import type { FocusedPlace } from './focused-place.ts'
import { TextInsertService } from './text-insert-service.ts'

type Formats = Record<string, string | null>

/** A clipboard, a keyboard and a clock that write down what happens to them, in order. */
function setUp(formats: Formats = {}, keys: Partial<KeyboardPort> = {}) {
  const steps: string[] = []
  let contents: Formats = { ...formats }
  const world = {
    copies: null as string | null,
    refusesCustom: false,
    focused: 1,
    place: 'field' as FocusedPlace,
    isTerminal: false,
    movesDuringWait: false,
    catchUp: () => {},
    isTaken: undefined as boolean | null | undefined,
    editor: null as FieldEditor | null,
  }
  const copy = async (text: string) => {
    steps.push(`copy ${text}`)
    contents = { 'text/plain': text }
  }
  const clipboard: ClipboardPort = {
    read: async () =>
      new Map(Object.entries(contents).map(([type, text]) => [type, text === null ? null : new Blob([text])])),
    readText: async () => contents['text/plain'] ?? '',
    writeText: copy,
    writePassing: copy,
    write: async (payloads: ReadonlyMap<string, ClipboardPayload>) => {
      if (world.refusesCustom && [...payloads.keys()].some((type) => type.startsWith('x-'))) throw new Error('refused')
      const texts = [...payloads].map(async ([type, payload]) => [type, await (payload as Blob).text()])
      contents = Object.fromEntries(await Promise.all(texts))
    },
    clear: () => {
      contents = {}
    },
  }
  const keyboard: KeyboardPort = {
    async paste(_source, deleteCount = 0) {
      if (deleteCount > 0) steps.push(`delete ${deleteCount}`)
      steps.push(`paste ${contents['text/plain']}`)
      if (world.copies !== null) contents = { 'text/plain': world.copies }
    },
    type: async (text, { deletesAhead = false } = {}) =>
      void steps.push(`type ${text}`, ...(deletesAhead ? ['delete ahead'] : [])),
    backspace: async (count) => void steps.push(`delete ${count}`),
    commitComposition: async () => void steps.push('space'),
    ...keys,
  }
  const service = new TextInsertService({
    clipboard: () => clipboard,
    keyboard,
    wait: async (milliseconds) => {
      steps.push(`${milliseconds}`)
      if (world.movesDuringWait) world.focused += 1
    },
    focusedWindow: () => world.focused,
    focusedPlace: async () => world.place,
    isTerminal: () => world.isTerminal,
    fieldEditor: () => world.editor,
    async caughtUp() {
      world.catchUp()
      return null
    },
    watchPaste: () =>
      world.isTaken === undefined
        ? null
        : {
            keysSent: async () => {},
            isTaken: async () => world.isTaken ?? null,
            close() {},
          },
  })
  return { service, steps, world, contents: () => contents }
}

test.each<[name: string, before: Formats, method: string, after?: Formats]>([
  ['empty', {}, 'clipboard'],
  ['text, HTML and a format of its own', { 'text/plain': 'a', 'text/html': '<b>a', 'x-cells': 'c' }, 'clipboard'],
  ['an unreadable format beside text', { 'text/plain': 'a', 'x-lazy': null }, 'clipboard', { 'text/plain': 'a' }],
  ['one custom format', { 'x-cells': 'c' }, 'clipboard'],
  ['copied files', { 'x-files': 'f', 'x-effect': 'move' }, 'keyboard'],
  ['only what can not be read', { 'x-lazy': null }, 'keyboard'],
  ['only a text that can not be read', { 'text/plain': null }, 'keyboard'],
])('a clipboard with %s comes back', async (_, before, method, after = before) => {
  const { service, steps, contents } = setUp(before)
  expect(await service.insertText('new')).toMatchObject({ success: true, method, textLength: 3 })
  expect(contents()).toEqual(after)
  expect(steps).toEqual(method === 'clipboard' ? ['copy new', '20', 'paste new', '250'] : ['type new'])
})

test('no terminal gets a line break, which would run what nobody has read', async () => {
  const { service, steps, world } = setUp()
  const command = 'rm -r build\r\n\n  ls\u2028pwd\n'
  world.place = 'terminal'
  await service.insertText(command)
  Object.assign(world, { place: 'field', isTerminal: true })
  await service.insertText(command, 'keyboard')
  await service.replaceBeforeCaret(2, 'a\nb')
  expect(steps).toEqual(expect.arrayContaining(['paste rm -r build ls pwd ', 'type rm -r build ls pwd ', 'paste a b']))
  expect(steps.join('')).not.toMatch(/\n/)
})

test('types into a spreadsheet’s cell, where the next letter would replace what is pasted', async () => {
  const { service, steps, world } = setUp()
  world.place = 'cell'
  expect(await service.insertText('new\ntext\n')).toMatchObject({ method: 'keyboard' })
  await service.insertText('1.250.')
  expect(steps).toEqual(['type new text', 'delete ahead', 'type 1.250', 'delete ahead'])
})

test('types a password, which clipboard managers may keep', async () => {
  const { service, steps } = setUp()
  await service.insertText('new', 'clipboard', { join: async () => ({ text: 'new', isSecret: true }) })
  expect(steps).toEqual(['type new'])
})

test.each<[FocusedPlace, 'clipboard' | 'keyboard']>([
  ['nowhere', 'clipboard'],
  ['nowhere', 'keyboard'],
  ['page', 'keyboard'],
])('fails without a key where there is no field (%s, %s)', async (place, method) => {
  const { service, steps, world } = setUp()
  world.place = place
  await expect(service.insertText('lost', method)).rejects.toThrow('did not take the text')
  expect(steps).toEqual([])
})

test('follows who goes to another window while the text is being fitted in', async () => {
  const { service, steps, world } = setUp()
  const join = async () => {
    world.focused = 2
    return { text: 'fitted', isSecret: false }
  }
  await service.insertText('new', 'clipboard', { join })
  expect(steps).toEqual(['copy fitted', '20', 'paste fitted', '250'])
})

test('gives at least text and images back when the system refuses the rest', async () => {
  const { service, world, contents } = setUp({ 'text/plain': 'a', 'x-cells': 'c' })
  world.refusesCustom = true
  await service.insertText('new')
  expect(contents()).toEqual({ 'text/plain': 'a' })
})

test('keeps what the user copied meanwhile, and the order of the calls', async () => {
  const { service, steps, world, contents } = setUp({ 'text/plain': 'before' })
  const all = [service.insertText('one'), service.insertText('two', 'keyboard'), service.insertText('three')]
  await Promise.all(all)
  expect(steps.filter((step) => /paste|type/.test(step))).toEqual(['paste one', 'type two', 'paste three'])
  expect(contents()).toEqual({ 'text/plain': 'before' })
  world.copies = 'copied by the user'
  await service.insertText('four')
  expect(contents()).toEqual({ 'text/plain': 'copied by the user' })
})

test('gives the clipboard back after a failure, and goes on with the next insertion', async () => {
  const failure = new VyraError(ErrorCode.TextInsertKeySimulationFailed, 'part of it')
  const { service, steps, contents } = setUp(
    { 'text/plain': 'before' },
    {
      paste: async () => {
        throw failure
      },
    },
  )
  const next = [service.insertText('one'), service.insertText('two', 'keyboard')]
  await expect(next[0]).rejects.toBe(failure)
  await next[1]
  expect([contents(), steps.at(-1)]).toEqual([{ 'text/plain': 'before' }, 'type two'])
})

test('follows the focus until its turn, and pastes nothing when it moves after that', async () => {
  const { service, steps, world, contents } = setUp({ 'text/plain': 'before' })
  const insertion = service.insertText('one')
  world.focused = 2
  await insertion
  expect(steps).toContain('paste one')

  steps.length = 0
  world.movesDuringWait = true
  await expect(service.insertText('secret')).rejects.toMatchObject({ code: ErrorCode.TextInsertFailed })
  expect([steps, contents()]).toEqual([['copy secret', '20'], { 'text/plain': 'before' }])
})

test.each([
  [{}, ['delete 3', '20']],
  [{ commitComposition: true }, ['space', '15']],
])('types no replacement into another window (%o)', async (options, expected) => {
  const { service, steps, world } = setUp()
  world.movesDuringWait = true
  await expect(service.replaceBeforeCaret(3, 'secret', 'keyboard', options)).rejects.toThrow('another window')
  expect(steps).toEqual(expected)
})

test.each([
  ['keyboard', 3],
  ['clipboard', 5],
] as const)('tells before a replacement by %s how many keys it will send', async (method, keys) => {
  const { service } = setUp()
  const beforeApply = vi.fn()
  await service.replaceBeforeCaret(3, 'new', method, { beforeApply })
  await service.replaceBeforeCaret(3, 'new', method, { beforeApply, commitComposition: true })
  expect(beforeApply.mock.calls).toEqual([[keys], [keys + 2]])
})

test.each([
  [3, '20'],
  [30, '60'],
  [100, '90'],
])('after %i deletions it waits %s ms', async (count, wait) => {
  const { service, steps } = setUp()
  await service.replaceBeforeCaret(count, 'new', 'keyboard', { commitComposition: true })
  expect(steps).toEqual(['space', '15', `delete ${count + 1}`, wait, 'type new'])
})

test('replaces in one batch, or not at all when that is asked for', async () => {
  const batches: unknown[] = []
  let accepts = true
  const { service, steps } = setUp(
    {},
    {
      replaceBeforeCaret: async (...batch) => {
        batches.push(batch)
        return accepts
      },
    },
  )
  const replace = (options = {}) => service.replaceBeforeCaret(2, 'ab', 'keyboard', options)
  expect(await replace()).toMatchObject({ success: true, textLength: 2 })
  accepts = false
  expect(await replace({ requireAtomic: true })).toEqual({
    success: false,
    method: 'keyboard',
    textLength: 0,
    durationMs: 0,
  })
  const answers = [true, false]
  expect(await replace({ canApply: () => answers.shift() })).toMatchObject({ success: false })
  expect([batches.length, steps]).toEqual([3, []])
})

test('pastes right behind the deletion, and deletes nothing when the user has typed on by then', async () => {
  const { service, steps, contents } = setUp({ 'text/plain': 'before' })
  await service.replaceBeforeCaret(3, 'the')
  expect(steps).toEqual(['copy the', '20', 'delete 3', 'paste the', '250'])

  steps.length = 0
  const canApply = () => !steps.includes('20')
  expect(await service.replaceBeforeCaret(3, 'the', 'clipboard', { canApply })).toMatchObject({ success: false })
  expect([steps, contents()]).toEqual([['copy the', '20'], { 'text/plain': 'before' }])
})

test('a text that a busy page may not have taken stays on the clipboard, and is no success', async () => {
  const { service, world, contents } = setUp({ 'text/plain': 'mine' })
  world.isTaken = null
  await expect(service.insertText('new')).rejects.toThrow('did not take the text')
  expect(contents()).toEqual({ 'text/plain': 'new' })
})

test('what is selected is still there for the paste', async () => {
  const pastedOver: boolean[] = []
  const paste = async () => {
    world.catchUp()
    pastedOver.push(isSelected)
  }
  const { service, world, contents } = setUp({ 'text/plain': 'mine' }, { paste })
  let isSelected = true
  let known = contents()
  // A busy field gives it up for anything that is copied, but only once it gets to that.
  world.catchUp = () => {
    isSelected &&= contents() === known
    known = contents()
  }
  const noteSelection = async () => {
    world.catchUp()
    return isSelected
  }
  const restoreSelection = async () => {
    const isGivenUp = !isSelected
    world.catchUp()
    if (isGivenUp) isSelected = true
  }
  world.editor = { noteSelection, restoreSelection, shows: async () => true } as unknown as FieldEditor
  await service.insertText('new')
  expect(pastedOver).toEqual([true])
})

const FILES = { 'x-files': 'f', 'x-effect': 'm' }
const HELD = ['hold', 'replace teh', 'let go']
test.each<[what: string, edit: FieldEdit | Error, isSelected: boolean, steps: string[], before?: Formats]>([
  ['writes itself', 'done', true, HELD],
  ['has other text by now', 'refused', true, HELD],
  ['no longer answers', new Error('gone'), true, HELD],
  [
    'takes a paste',
    { pasteAfterMs: 0 },
    true,
    [...HELD, 'copy the', '20', 'hold', 'select teh', 'hand over', 'let go'],
  ],
  ['lets nothing be selected', { pasteAfterMs: 0 }, false, [...HELD, 'copy the', '20', 'hold', 'select teh', 'let go']],
  ['takes a paste, with files on the clipboard', { pasteAfterMs: 0 }, true, HELD, FILES],
])(
  'the user’s keys and clipboard come back from a field that %s',
  async (_, edit, isSelected, expected, before = {}) => {
    let isHolding = false
    const { service, steps, world, contents } = setUp(before, {
      keepUserWaiting() {
        isHolding = true
        steps.push('hold')
        return true
      },
      letUserType() {
        if (isHolding) steps.push('let go')
        isHolding = false
      },
      handOverPaste: () => void steps.push('hand over'),
    })
    world.editor = {
      async replace(from) {
        steps.push(`replace ${from}`)
        if (edit instanceof Error) throw edit
        return edit
      },
      noteSelection: async () => false,
      restoreSelection: async () => {},
      async select(text) {
        steps.push(`select ${text}`)
        return isSelected
      },
      awaits: async () => true,
      shows: async () => true,
      unselect: async () => {},
    }
    const options = { replaced: 'teh', unlessTyping: true }
    const result = await service.replaceBeforeCaret(3, 'the', 'clipboard', options).catch(() => ({ success: false }))
    expect(result.success).toBe(edit === 'done' || expected.includes('hand over'))
    expect(steps).toEqual(expected)
    expect(isHolding).toBe(false)
    expect(contents()).toEqual(before)
  },
)
