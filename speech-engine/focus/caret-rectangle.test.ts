import { expect, test } from 'vitest'
import type { AccessibilityBus } from './accessibility-bus.ts'
import { caretRectangle, positionsIn } from './caret-rectangle.ts'

type Numbers = [number, number, number, number]
/** What a program answers for the screen, and for its own window. */
type Answers = [onScreen: Numbers, inWindow: Numbers]

/** As the programs answered in a window with a title bar, 20 pixels high. */
test.each<[name: string, toolkit: string, window: Answers, character: Answers, y: number]>([
  [
    'LibreOffice',
    'gtk',
    [
      [199, 130, 902, 625],
      [-1, -20, 902, 625],
    ],
    [
      [476, 348, 10, 19],
      [277, 218, 10, 19],
    ],
    368,
  ],
  [
    'Mousepad',
    'gtk',
    [
      [758, 0, 642, 505],
      [-1, -20, 642, 505],
    ],
    [
      [843, 72, 9, 18],
      [84, 52, 9, 18],
    ],
    72,
  ],
  [
    'FeatherPad',
    'Qt',
    [
      [1, 20, 700, 500],
      [0, -20, 701, 540],
    ],
    [
      [153, 114, 8, 17],
      [152, 94, 8, 17],
    ],
    114,
  ],
  [
    'Kate',
    'Qt',
    [
      [559, 295, 840, 600],
      [0, -295, 1399, 1190],
    ],
    [
      [832, 472, 8, 0],
      [273, 177, 8, 0],
    ],
    472,
  ],
])('the caret of %s is where its text is', async (_name, toolkit, window, character, y) => {
  const bus = {
    property: async () => toolkit,
    call: async (_element: unknown, member: string, _signature: string, ...values: number[]) => {
      const relativeTo = values.at(-1) ?? 0
      return member === 'Component.GetExtents' ? [window[relativeTo]] : (character[relativeTo] ?? [])
    },
  } as unknown as AccessibilityBus
  const place = { element: ['program', 'text'], position: 3, isAfterLineBreak: false } as const
  const caret = await caretRectangle(bus, place, await positionsIn(bus, ['program', 'window']))
  expect(caret).toMatchObject({ y, height: expect.toSatisfy((height: number) => height > 0) })
})

test('only pages tell places as the display has them on an enlarged desktop', async () => {
  const areEnlarged = async (toolkit: string) => {
    const bus = { property: async () => toolkit, call: async () => [[0, 0, 9, 9]] } as unknown as AccessibilityBus
    return (await positionsIn(bus, ['program', 'window'])).areEnlarged === true
  }
  const programs = ['Chromium', 'Gecko', 'Qt', 'gtk'].map(areEnlarged)
  expect(await Promise.all(programs)).toEqual([true, true, false, false])
})
