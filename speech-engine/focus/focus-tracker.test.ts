import { expect, test } from 'vitest'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { FocusTracker, STATE } from './focus-tracker.ts'

type State = Exclude<keyof typeof STATE, 'defunct'>
interface Part {
  name: string
  states?: State[]
  parts?: Part[]
  /** More parts than anybody could look at: whoever asks for them waits for ever. */
  partsWithoutEnd?: number
}

/** One program with one window, and how often a search of its own went through parts without end. */
function openProgram(window: Part) {
  const all = new Map<string, { part: Part; parent: string }>()
  const enter = (part: Part, parent: string) => {
    all.set(part.name, { part, parent })
    for (const child of part.parts ?? []) enter(child, part.name)
  }
  enter({ name: '/org/a11y/atspi/accessible/root', parts: [window] }, '')
  const element = (name: string): Accessible => ['program', name]
  const within = (part: Part): Part[] => [part, ...(part.parts ?? []).flatMap(within)]
  const hasState = (part: Part, word: number, bits: number) =>
    (part.states ?? []).some((name) => STATE[name] >> 5 === word && (1 << (STATE[name] & 31)) & bits)
  let endlessSearches = 0
  let tell = (_name: string) => {}
  const endless = new Promise<never>(() => {})
  const answers: Record<string, (part: Part, ...values: never[]) => unknown> = {
    'Accessible.GetState': ({ states = [] }) => {
      const words = [0, 0]
      for (const name of states) words[STATE[name] >> 5] = (words[STATE[name] >> 5] ?? 0) | (1 << (STATE[name] & 31))
      return words
    },
    'Accessible.GetChildren': (part) => {
      if (part.partsWithoutEnd) endlessSearches += 1
      return part.partsWithoutEnd ? endless : (part.parts ?? []).map(({ name }) => element(name))
    },
    'Accessible.GetRoleName': () => 'text',
    'Accessible.GetAttributes': () => ({}),
    'Collection.GetMatches': (part, [[word0 = 0, word1 = 0]]: [number[]], _order: number, limit: number) => {
      const found: Accessible[] = []
      for (const each of within(part)) {
        if (hasState(each, 0, word0) || hasState(each, 1, word1)) found.push(element(each.name))
        if (limit > 0 && found.length === limit) break
        if (each.partsWithoutEnd) {
          endlessSearches += 1
          return endless
        }
      }
      return found
    },
  }
  const bus: AccessibilityBus = {
    isOpen: true,
    async call([, path], member, _signature, ...values) {
      const answer = answers[member]
      if (!answer) throw new Error(member)
      return [await answer(all.get(path)?.part ?? { name: path }, ...(values as never[]))]
    },
    async property([, path], name) {
      const { part, parent } = all.get(path) ?? { part: { name: path }, parent: '' }
      return name === 'Accessible.Parent' ? element(parent) : (part.partsWithoutEnd ?? part.parts?.length ?? 0)
    },
    listen: async (_event, hear) => {
      tell = (name) => hear(element(name), 1)
    },
    processOf: async () => 1,
    close() {},
  }
  const tracker = new FocusTracker(bus)
  return {
    focused: async () => (await tracker.find())?.element[1],
    /** These tell that they have got the focus, one after the other. */
    async focus(...names: string[]) {
      await tracker.start()
      for (const name of names) tell(name)
    },
    endlessSearches: () => endlessSearches,
  }
}

test('a spreadsheet’s cells are not searched, and the text of a document is', async () => {
  const sheet: Part = { name: 'sheet', states: ['managesDescendants'], partsWithoutEnd: 2 ** 31 - 1 }
  const line: Part = { name: 'input line', states: ['focused', 'editable'] }
  const calculation = openProgram({
    name: 'window',
    states: ['active'],
    parts: [sheet, { name: 'bar', parts: [line] }],
  })
  expect(await calculation.focused()).toBe('input line')
  expect(calculation.endlessSearches()).toBe(0)

  const paragraph: Part = { name: 'paragraph', states: ['focused', 'editable'] }
  const text: Part = { name: 'text', states: ['managesDescendants'], parts: [paragraph] }
  expect(await openProgram({ name: 'window', states: ['active'], parts: [text] }).focused()).toBe('paragraph')
})

test('an editor has the focus, not the bar that says so as well', async () => {
  const view: Part = { name: 'view', parts: [{ name: 'editor', states: ['focused', 'editable'] }] }
  const bar: Part = { name: 'status bar', states: ['focused'] }
  const parts = [{ name: 'frame', parts: [view] }, bar, { name: 'list', states: ['managesDescendants' as const] }]
  expect(await openProgram({ name: 'window', states: ['active'], parts }).focused()).toBe('editor')
})

test('a field keeps the focus when its window tells afterwards that it has it', async () => {
  const cell: Part = { name: 'open cell', states: ['focused', 'editable'] }
  const sheet: Part = {
    name: 'sheet',
    states: ['focused', 'editable', 'managesDescendants'],
    partsWithoutEnd: 2 ** 31 - 1,
  }
  const program = openProgram({ name: 'window', states: ['active'], parts: [sheet, { name: 'panel', parts: [cell] }] })
  await program.focus('sheet', 'open cell', 'window')
  expect(await program.focused()).toBe('open cell')
  await program.focus('sheet')
  expect(await program.focused()).toBe('sheet')
})
