import { expect, test } from 'vitest'
import { ollamaLaunch, ollamaLocations } from './ollama-program.ts'

const folder = 'C:\\Local\\Programs\\Ollama'

test.each([
  ['ollama.exe', true, { command: `${folder}\\ollama app.exe`, args: [], detached: true }],
  ['ollama app.exe', true, { command: `${folder}\\ollama app.exe`, args: ['serve'], detached: true }],
  ['ollama.exe', false, { command: 'cmd.exe' }],
])('on Windows starts %s, with a tray program: %s', (program, hasTray, expected) => {
  expect(ollamaLaunch(`${folder}\\${program}`, 'win32', () => hasTray)).toMatchObject(expected)
})

test('looks only in folders that Windows names', () => {
  expect(ollamaLocations('win32', { ProgramFiles: 'C:\\Programs' })).toEqual(['C:\\Programs\\Ollama\\ollama.exe'])
  expect(ollamaLocations('win32', { LOCALAPPDATA: 'C:\\Local' })[0]).toBe(`${folder}\\ollama.exe`)
})
