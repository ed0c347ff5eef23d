import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type EngineScript, writeScript } from '../speech-engine/script.ts'
import { type Dictation, startDictation } from './support/dictation.ts'
import { until } from './support/display.ts'
import { newestRecord } from './support/records.ts'
import { removeFolder } from './support/remove-folder.ts'
import { SPEECH } from './support/stand-ins.ts'

const CAPTION_KEYS = 'ctrl+shift+Alt_R'

const folder = mkdtempSync(join(tmpdir(), 'vyra-captions-'))
const scriptFile = join(folder, 'engine.json')
const microphone = join(folder, 'microphone.wav')
const engine = (script: EngineScript) => writeScript(scriptFile, script)

let started: Dictation
beforeAll(async () => {
  engine({ text: 'These words were spoken.', faults: [{ path: '/transcribe', kind: 'crash' }] })
  copyFileSync(SPEECH, microphone)
  started = await startDictation(microphone, {
    settings: { sttModelId: 'tiny', soundEnabled: false },
    environment: { SPEECH_ENGINE_SCRIPT: scriptFile },
  })
})
afterAll(async () => {
  await started?.stop()
  removeFolder(folder)
})

const recordOf = (mode: string) =>
  until(`a record of the mode ${mode}`, async () => {
    const record = await newestRecord(started.program)
    return record?.mode === mode ? record : undefined
  })

test('speech appears over other windows and leaves them the keyboard, also when the engine dies meanwhile', async () => {
  const { display, program, window, logged } = started
  await window.clear()
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: starting -> active/)
  const overlay = await program.popup('caption-overlay')
  await logged(/Sidecar crash/)
  await display.type('typed meanwhile')

  await until('the caption', async () => /words were spoken/.test((await overlay.textContent('#lines')) ?? ''))
  await until('the typed text', async () => (await window.text()) === 'typed meanwhile')

  await logged(/자막 확정/)
  await display.press(CAPTION_KEYS)
  expect((await recordOf('caption')).originalText).toMatch(/^These words were spoken/)
})

test('captions say that their microphone is gone, and go on when it is back', async () => {
  const { display, program, logged } = started
  engine({ text: 'Before it went.' })
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: starting -> active/)
  const overlay = await program.popup('caption-overlay')
  const caption = (text: string) => until(text, async () => (await overlay.textContent('#lines'))?.includes(text))
  await caption('Before it went.')
  rmSync(microphone)
  await program.main.getByText('The microphone disconnected').waitFor()
  engine({ text: 'It is back.' })
  copyFileSync(SPEECH, microphone)
  await caption('It is back.')
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: stopping -> inactive/)
})

test('the strip goes where its handle is dragged, lets clicks through, and goes back by a double click', async () => {
  const { display, program, window, logged } = started
  engine({ text: 'Over the letter.' })
  // Above the main window, which came up without the focus.
  await window.focus()
  await window.clear()
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: starting -> active/)
  const overlay = await program.popup('caption-overlay')
  const place = () => overlay.evaluate(() => ({ x: screenX + innerWidth / 2, y: screenY, width: innerWidth }))
  const moveTo = (x: number, y: number) => display.run('xdotool', 'mousemove', `${Math.round(x)}`, `${Math.round(y)}`)

  /** Longer than a busy program needs to hear where the pointer is; no page shows that it has. */
  const handRests = () => pause(1000)

  const before = await place()
  await moveTo(before.x, before.y + 70)
  await moveTo(before.x, before.y + 12)
  await until('the handle', () => overlay.locator('#handle.is-shown:hover').count())
  await handRests()
  await display.run('xdotool', 'mousedown', '1')
  await until('the drag', () => overlay.locator('#handle.is-dragging').count())
  await handRests()
  for (let step = 1; step <= 5; step++) await moveTo(before.x - 50 * step, before.y + 12 - 80 * step)
  await until('the strip to follow', async () => Math.abs((await place()).y - before.y + 400) < 3)
  await display.run('xdotool', 'mouseup', '1')
  await until('the end of the drag', async () => (await overlay.locator('#handle.is-dragging').count()) === 0)

  await until('a caption', async () => (await overlay.textContent('#lines'))?.includes('Over the letter.'))
  const moved = await place()
  await moveTo(moved.x, moved.y + 100)
  await handRests()
  await display.run('xdotool', 'click', '1')
  await display.type('clicked')
  await until('the typed text', async () => (await window.text()) === 'clicked')

  await moveTo(moved.x, moved.y + 12)
  await until('the handle', () => overlay.locator('#handle.is-shown:hover').count())
  await handRests()
  // The pointer rests between the two clicks.
  await display.run('xdotool', 'click', '--repeat', '2', '--delay', '150', '1')
  await until('the strip to go back', async () => Math.abs((await place()).y - before.y) < 3)
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: stopping -> inactive/)
})

test('a dropped file becomes a text and a record, also when its user looks at another page meanwhile', async () => {
  const { main } = started.program
  const goOn = join(folder, 'go-on')
  engine({ text: 'What the file says.', faults: [{ path: '/transcribe', kind: 'slow', until: goOn, stays: true }] })
  const zone = main.getByText('Drop audio/video file here')
  await zone.scrollIntoViewIfNeeded()
  const { x = 0, y = 0 } = (await zone.boundingBox()) ?? {}
  const session = await main.context().newCDPSession(main)
  const data = { items: [], files: [SPEECH], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 5, y: y + 5, data })
  }
  await main.getByText('Converting...').first().waitFor()
  const goTo = (page: string) => main.locator('nav').getByRole('button', { name: page }).click()
  await goTo('Dictionary')
  await main.getByRole('heading', { name: 'Dictionary', level: 1 }).waitFor()
  await goTo('Home')
  await main.getByText('Converting...').first().waitFor()
  writeFileSync(goOn, '')
  await main.getByText('What the file says.').first().waitFor()
  expect(await recordOf('file-transcription')).toMatchObject({
    originalText: 'What the file says.',
    audioLocalPath: SPEECH,
  })
})

test('a file in which nobody speaks says so, and leaves no record', async () => {
  const { main } = started.program
  engine({ text: '' })
  await main.evaluate(`desktopApi.fileTranscription.start({ filePath: ${JSON.stringify(SPEECH)} })`)
  await main.getByText('No speech was found in').first().waitFor()
  expect((await recordOf('file-transcription')).originalText).toBe('What the file says.')
})

test('captions of the computer’s sound show its words, and end with the reason where it can’t be heard', async () => {
  const { display, program, logged } = started
  const { main } = program
  const listenTo = (source: string) =>
    main.evaluate(`desktopApi.config.set({ key: 'captionAudioSource', value: '${source}' })`)
  engine({ text: 'Out of the speakers.' })
  // This machine plays nothing, and an Electron as old as these tests' hears only silence on Linux.
  await main.evaluate(
    async (speech) => {
      const context = new AudioContext()
      const buffer = await context.decodeAudioData(Uint8Array.from(atob(speech), (c) => c.charCodeAt(0)).buffer)
      const played = context.createMediaStreamDestination()
      const sound = new AudioBufferSourceNode(context, { buffer, loop: true })
      sound.connect(played)
      sound.start()
      navigator.mediaDevices.getDisplayMedia = async () => played.stream
    },
    readFileSync(SPEECH, 'base64'),
  )
  await listenTo('system')
  await display.press(CAPTION_KEYS)
  const overlay = await program.popup('caption-overlay')
  await until('the caption', async () => (await overlay.textContent('#lines'))?.includes('Out of the speakers.'))
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: stopping -> inactive/)

  await main.evaluate(() => {
    navigator.mediaDevices.getDisplayMedia = () => Promise.reject(new DOMException('Not supported'))
  })
  await display.press(CAPTION_KEYS)
  await logged(/CaptionState: stopping -> inactive/)
  const tip = await program.popup('recording-tip')
  await tip.getByText("Captions can't hear what this computer plays").waitFor()
  await listenTo('mic')
})

test('whoever works with the keyboard starts captions and ends them at the same place', async () => {
  const { display, program, logged } = started
  await display.activate('^Vyra Zared$')
  await program.main.getByRole('button', { name: 'Start captions' }).focus()
  await display.press('Return')
  await logged(/CaptionState: starting -> active/)
  await until('the focus on the same button', () =>
    program.main.evaluate(() => document.activeElement?.textContent === 'Stop captions'),
  )
  await display.press('Return')
  await program.main.getByRole('button', { name: 'Start captions' }).waitFor()
})
