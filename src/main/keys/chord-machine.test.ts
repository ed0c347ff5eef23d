import { describe, expect, test } from 'vitest'
import { KEYBINDING_ACTIONS, type KeyBindingActionId } from '../../shared/keys/actions.ts'
import { bindingKey, type KeyBinding, kb, MouseButton, VK } from '../../shared/keys/binding.ts'
import { AltGrPressDetector } from './alt-gr-press-detector.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { isAltGrShapedBinding } from './chord-components.ts'
import { type ChordEntry, ChordStateMachine } from './chord-machine.ts'

const Q = 81
const rightAlt = kb(VK.AltRight)
const ctrlRightAlt = kb(VK.AltRight, { ctrl: true })
const mouseBack: KeyBinding = { ...kb(MouseButton.Back), device: 'mouse' }
const defaults: ChordEntry[] = KEYBINDING_ACTIONS.flatMap((spec) =>
  spec.defaultBindings.map((binding) => ({ ...spec, actionId: spec.id, binding })),
)

/** A machine with a clock that only `at` moves, and the events as short texts. */
function setUp(bindings = defaults, isHandsFree = false) {
  let now = 0
  let timers: { due: number; run: () => void }[] = []
  const events: string[] = []
  const machine = new ChordStateMachine({
    isHandsFree: () => isHandsFree,
    clock: {
      now: () => now,
      schedule(run, delay) {
        const timer = { due: now + delay, run }
        timers.push(timer)
        return () => {
          timers = timers.filter((other) => other !== timer)
        }
      },
    },
    onTrigger: ({ actionId, type, timestamp, durationMs, isDoublePress }: KeyBindingTriggerEvent) =>
      events.push(
        `${actionId} ${type} ${type === 'pressed' ? timestamp : durationMs}${isDoublePress ? ' double' : ''}`,
      ),
  })
  machine.setBindings(bindings)
  const at = (time: number) => {
    for (const timer of timers.filter(({ due }) => due <= time)) {
      now = timer.due
      timer.run()
    }
    timers = timers.filter(({ due }) => due > time)
    now = time
    return {
      down(binding: KeyBinding, isForTyping = false) {
        if (binding.device === 'keyboard') machine.noteKeyDown(binding.code)
        machine.keyDown(bindingKey(binding), { isForTyping })
      },
      up: (binding: KeyBinding) => machine.keyUp(binding),
    }
  }
  return { machine, events, at }
}

type Step = [time: number, action: 'down' | 'up' | 'altGr', binding: KeyBinding]
const bound = (actionId: KeyBindingActionId, binding: KeyBinding, doublePress = false): ChordEntry => ({
  actionId,
  binding,
  doublePress,
  holdMode: false,
})

const sequences: [name: string, steps: Step[], events: string[], bindings?: ChordEntry[]][] = [
  [
    'a tap and a quick second press start hands-free',
    [
      [0, 'down', rightAlt],
      [120, 'up', rightAlt],
      [250, 'down', rightAlt],
      [330, 'up', rightAlt],
      [400, 'down', rightAlt],
    ],
    [
      'dictation pressed 0',
      'dictation released 120',
      'hands-free pressed 250 double',
      'hands-free released 80 double',
      'dictation pressed 400',
    ],
  ],
  [
    '300 ms later is no double press',
    [
      [0, 'down', rightAlt],
      [50, 'up', rightAlt],
      [300, 'down', rightAlt],
    ],
    ['dictation pressed 0', 'dictation released 50', 'dictation pressed 300'],
  ],
  [
    'bindings that one release ends end in their own order, not in that of their presses',
    [
      [0, 'down', kb(Q, { alt: true })],
      [10, 'down', kb(87, { alt: true })],
      [50, 'up', kb(VK.AltLeft)],
    ],
    ['dictation pressed 0', 'caption pressed 10', 'caption released 40', 'dictation released 50'],
    [bound('caption', kb(87, { alt: true })), bound('dictation', kb(Q, { alt: true }))],
  ],
  [
    'repeats of a held key are no presses',
    [
      [0, 'down', rightAlt],
      [250, 'down', rightAlt],
      [280, 'down', rightAlt],
      [900, 'up', rightAlt],
    ],
    ['dictation pressed 0', 'dictation released 900'],
  ],
  [
    'AltGr held longer than the grace dictates from its key-down',
    [
      [0, 'altGr', rightAlt],
      [500, 'up', rightAlt],
    ],
    ['dictation pressed 0', 'dictation released 500'],
  ],
  [
    'AltGr with a character fires nothing and is no first half of a double press',
    [
      [0, 'altGr', rightAlt],
      [60, 'down', kb(Q)],
      [140, 'up', kb(Q)],
      [150, 'up', rightAlt],
      [200, 'altGr', rightAlt],
      [210, 'up', rightAlt],
      [1000, 'down', kb(Q)],
    ],
    [],
  ],
  [
    'two taps of AltGr start nothing, a tap and a hold start hands-free',
    [
      [0, 'altGr', rightAlt],
      [60, 'up', rightAlt],
      [150, 'altGr', rightAlt],
      [230, 'up', rightAlt],
      [1000, 'altGr', rightAlt],
      [1060, 'up', rightAlt],
      [1150, 'altGr', rightAlt],
      [1500, 'up', rightAlt],
    ],
    ['hands-free pressed 1150 double', 'hands-free released 350 double'],
  ],
  [
    'Ctrl and Right Alt wait for the grace or the release',
    [
      [0, 'down', ctrlRightAlt],
      [100, 'up', ctrlRightAlt],
    ],
    ['command pressed 0', 'command released 100'],
  ],
  [
    'bindings that share modifiers fire by their exact modifiers',
    [
      [0, 'down', kb(86, { ctrl: true })],
      [10, 'down', kb(86, { ctrl: true, shift: true })],
      [20, 'up', kb(VK.ShiftLeft, { ctrl: true })],
      [30, 'up', kb(86, { ctrl: true })],
      [40, 'down', kb(67, { ctrl: true, shift: true })],
      [50, 'up', kb(67, { ctrl: true, shift: true })],
    ],
    ['history-popup pressed 10', 'history-popup released 10', 'command-popup pressed 40', 'command-popup released 10'],
  ],
  [
    'a button ends its binding whatever modifiers came since',
    [
      [0, 'down', mouseBack],
      [70, 'up', { ...mouseBack, alt: true }],
    ],
    ['caption pressed 0', 'caption released 70'],
    [bound('caption', mouseBack)],
  ],
  [
    'a key with a double press alone needs both presses',
    [
      [0, 'down', kb(VK.F1)],
      [50, 'up', kb(VK.F1)],
      [100, 'down', kb(VK.F1)],
    ],
    ['hands-free pressed 100 double'],
    [bound('hands-free', kb(VK.F1), true)],
  ],
]

test.each(sequences)('%s', (_, steps, expected, bindings) => {
  const { events, at } = setUp(bindings)
  for (const [time, action, binding] of steps) {
    if (action === 'up') at(time).up(binding)
    else at(time).down(binding, action === 'altGr')
  }
  expect(events).toEqual(expected)
})

test.each([
  ['dictation', defaults],
  ['hands-free', [bound('hands-free', rightAlt, true)]],
])('a tap of AltGr with "%s" ends what goes on hands-free, unless it writes a character', (actionId, bindings) => {
  const { events, at } = setUp(bindings, true)
  at(0).down(rightAlt, true)
  at(30).down(kb(Q))
  at(60).up(rightAlt)
  at(1000).down(rightAlt, true)
  at(1060).up(rightAlt)
  at(1500)
  expect(events).toEqual([`${actionId} pressed 1000`, `${actionId} released 60`])
})

describe('when releases stop arriving', () => {
  test('releases what was pressed, drops what was held back, and takes the next press as a new one', () => {
    const { machine, events, at } = setUp([bound('dictation', mouseBack), bound('command', ctrlRightAlt)])
    at(0).down(mouseBack)
    at(10).down(ctrlRightAlt)
    at(40)
    machine.releaseAll()
    at(1000).down(mouseBack)
    expect(events).toEqual(['dictation pressed 0', 'dictation released 40', 'dictation pressed 1000'])
  })

  test('forgets silently on a reload', () => {
    const { machine, events, at } = setUp()
    at(0).down(ctrlRightAlt)
    machine.setBindings(defaults)
    at(900).up(ctrlRightAlt)
    expect(events).toEqual([])
    expect(machine.registeredBindingCount).toBe(11)
  })
})

test('AltGr is a Left Ctrl and a Right Alt of the same moment, with Ctrl not held before', () => {
  const detector = new AltGrPressDetector()
  const press = (vk: number, time: number) => detector.keyDown(vk, time)
  expect([press(VK.CtrlLeft, 5), press(VK.AltRight, 5), press(VK.AltRight, 35)]).toEqual([false, true, true])
  detector.keyUp(VK.CtrlLeft)
  detector.keyUp(VK.AltRight)
  expect([press(VK.CtrlLeft, 50), press(VK.AltRight, 51)]).toEqual([false, false])
  detector.keyUp(VK.AltRight)
  expect([press(VK.CtrlLeft, 60), press(VK.AltRight, 60)]).toEqual([false, false])
})

test.each([
  [ctrlRightAlt, true],
  [kb(VK.AltRight, { ctrl: true, shift: true }), true],
  [kb(VK.CtrlRight, { alt: true }), true],
  [rightAlt, false],
  [kb(79, { ctrl: true, alt: true }), false],
  [{ ...mouseBack, ctrl: true, alt: true }, false],
])('%j looks like AltGr: %s', (binding, isShaped) => {
  expect(isAltGrShapedBinding(binding)).toBe(isShaped)
})
