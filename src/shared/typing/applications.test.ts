import { expect, test } from 'vitest'
import { isAppExcluded, isTerminalApp, isTerminalOrDeveloperSurface, shouldLearnFromApp } from './applications.ts'

test.each([
  ['WindowsTerminal.exe', true, false],
  [' WINDOWSTERMINAL ', true, false],
  ['WindowsTerminalX', false, true],
  ['Code.exe', false, false],
  ['jetbrains-pycharm-ce', false, false],
  ['VSCodium', false, false],
  ['Loomhall Deck', false, true],
  [null, false, true],
])('%s: terminal %s, learned from %s', (appName, isTerminal, isLearned) => {
  expect([isTerminalApp(appName), shouldLearnFromApp(appName)]).toEqual([isTerminal, isLearned])
})

test('an application matches by its whole name alone', () => {
  expect(isAppExcluded('Editor.exe', ['EDITOR.EXE'])).toBe(true)
  expect(isAppExcluded('Editor.exe', ['edit', ''])).toBe(false)
  expect(isAppExcluded('', [' '])).toBe(false)
  expect(isTerminalOrDeveloperSurface('loomhall deck')).toBe(true)
})
