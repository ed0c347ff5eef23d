import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { type Display, openDisplay, until } from './support/display.ts'
import { type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { writeProgram } from './support/stand-ins.ts'
import { dismiss, saveAs } from './support/system-dialog.ts'
import { openTextWindow, type TextWindow } from './support/text-window.ts'

const LETTER = ['The meeting starts at nine in the morning.', '보고서를 꼭 가져와 주세요.', 'Thank you for your help.']

const folder = mkdtempSync(join(tmpdir(), 'screen-reading-'))
const inFolder = (name: string) => join(folder, name)
/** The text recogniser hangs while this file exists. */
const hang = inFolder('hang')
const opened = inFolder('opened')
const environment = { PATH: `${folder}:${process.env.PATH}`, TMPDIR: inFolder('tmp') }

let display: Display
let models: ModelServer
let program: Program
let letter: TextWindow
let overlay: Page

const standIn = (name: string, script: string) => writeProgram(inFolder(name), script)
const start = () =>
  startProgram({
    display,
    dataFolder: inFolder('data'),
    environment,
    settings: { language: 'en', theme: 'light', ollamaServerUrl: models.url },
  })

beforeAll(async () => {
  mkdirSync(environment.TMPDIR)
  standIn('tesseract', `while [ -e ${hang} ]; do sleep 0.1; done; exec /usr/bin/tesseract "$@"`)
  standIn('espeak-ng', `cat > ${inFolder('spoken')}`)
  standIn('xdg-open', `echo "$1" > ${opened}`)
  display = await openDisplay('1200x800')
  models = await startModelServer()
  program = await start()
  letter = await openTextWindow(display)
  // The caret stands apart from the text, which it would else be taken for a part of.
  await letter.fill(`${LETTER.join('\n')}\n\n`)
  await letter.focus()
  await freeze()
  overlay = await program.popup('screen-ocr')
  // On a busy machine this picture is older than the letter.
  await display.press('Escape')
  await uncovered()
})
afterAll(async () => {
  await letter?.close()
  await program?.stop()
  await models?.close()
  await display?.stop()
  removeFolder(folder)
})

/** The search also fails when some other window vanishes under it. */
const isCovered = async () => {
  const search = () =>
    display.run('xdotool', 'search', '--onlyvisible', '--name', '^Screen OCR$|Esc close$').catch(() => '')
  return ((await search()) || (await search())) !== ''
}
const covered = () => until('the frozen screen', isCovered)
const uncovered = () => until('the screen to be free again', async () => !(await isCovered()))
async function freeze() {
  await display.press('ctrl+alt+o')
  await covered()
}
async function freezeAndRead() {
  if (!(await isCovered())) await freeze()
  await until('the text', async () => (await overlay.textContent('#status'))?.includes(' words'))
}

interface Box {
  x: number
  y: number
  width: number
  height: number
}
/** Where the letter's lines stand on the screen: it lies in the corner, and they are the first ones there. */
async function lineBoxes(): Promise<[Box, Box, Box]> {
  await display.press('ctrl+a')
  return until('the marked lines', async () => {
    const boxes = await overlay.locator('#highlights > i').evaluateAll((parts) =>
      parts.map((part) => {
        const { x, y, width, height } = part.getBoundingClientRect()
        return { x, y, width, height }
      }),
    )
    const lines = boxes.filter(({ x, y }) => x < 50 && y > 30 && y < 150).sort((one, other) => one.y - other.y)
    return lines.length === LETTER.length ? (lines as [Box, Box, Box]) : undefined
  })
}
async function drag(...points: [x: number, y: number][]) {
  const [start = '', ...moves] = points.map(([x, y]) => `mousemove ${Math.round(x)} ${Math.round(y)}`)
  const steps = [start, 'mousedown 1', ...moves.map((move) => `${move} sleep 0.05`), 'mouseup 1']
  await display.run('xdotool', ...steps.join(' ').split(' '))
}
async function selectLines(first: 0 | 1 | 2, last: 0 | 1 | 2) {
  const { [first]: from, [last]: to } = await lineBoxes()
  const end = to.x + to.width - 4
  await drag([from.x + 6, from.y + from.height / 2], [end - 20, to.y + 2], [end, to.y + to.height / 2])
}

test('dragging over the frozen text copies what was on the screen, and frees the screen', async () => {
  await freezeAndRead()
  await selectLines(0, 1)
  await display.press('ctrl+c')
  await uncovered()
  expect(await display.copied()).toBe(LETTER.slice(0, 2).join('\n'))

  // Elsewhere, these keys open the list of commands.
  await freezeAndRead()
  await selectLines(0, 1)
  await display.press('ctrl+shift+c')
  await uncovered()
  expect(await display.copied()).toBe(LETTER.slice(0, 2).join(' '))
  expect(await display.run('xdotool', 'search', '--onlyvisible', '--name', '^Commands$').catch(() => '')).toBe('')
})

test('an area becomes a picture and a PDF in which its words are found', async () => {
  await freezeAndRead()
  const [first, last] = await lineBoxes()
  await display.press('r')
  const right = first.x + first.width + 10
  await drag([first.x - 10, first.y - 10], [right - 50, last.y], [right, last.y + last.height + 6])
  await display.press('ctrl+p')
  await dismiss(display, 'Save as PDF')
  expect(await isCovered()).toBe(true)

  await display.press('ctrl+p')
  await saveAs(display, 'Save as PDF', inFolder('letter.pdf'))
  await until('the note that it was saved', async () => (await overlay.textContent('#toast')) === 'Saved')
  const words = execFileSync('pdftotext', [inFolder('letter.pdf'), '-'], { encoding: 'utf8' }).split(/\s+/)
  expect(words.filter(Boolean).join(' ')).toBe(LETTER.slice(0, 2).join(' '))

  await overlay.click('#copy-image')
  await uncovered()
  execFileSync('sh', ['-c', `xclip -selection clipboard -o -t image/png > ${inFolder('area.png')}`], {
    env: { ...process.env, DISPLAY: display.name },
  })
  const size = readFileSync(inFolder('area.png')).readUInt32BE(16)
  expect(Math.abs(size - first.width - 20)).toBeLessThan(4)
})

test('a selection is translated, read again by the vision model, read aloud, and looked up', async () => {
  await freezeAndRead()
  await selectLines(2, 2)
  const resultOf = async (button: string, text: string) => {
    await overlay.click(button)
    await until(text, async () => (await overlay.textContent('#result-body')) === text)
  }
  models.plan('/api/generate', { reply: 'Vielen Dank' })
  await resultOf('#translate', 'Vielen Dank')
  models.plan('/api/generate', { reply: '```text\nThank you!\n```' })
  await resultOf('#precision', 'Thank you!')
  expect(models.requests.findLast(({ body }) => body.images)?.body).toMatchObject({ model: 'glm-ocr:latest' })
  await overlay.click('#result-close')
  await overlay.click('#speak')
  await until(
    'the voice',
    () => existsSync(inFolder('spoken')) && readFileSync(inFolder('spoken'), 'utf8') === LETTER[2],
  )
  await overlay.click('#link')
  await uncovered()
  const address = await until('the address', () => existsSync(opened) && readFileSync(opened, 'utf8'))
  expect(address).toContain('Thank%20you%20for%20your%20help.')
})

test('the screen never stays covered', async () => {
  writeFileSync(hang, '')
  await freeze()
  await display.press('ctrl+alt+o')
  await uncovered()

  await freeze()
  await letter.focus()
  await display.press('Escape')
  await uncovered()

  // A picker that is open has taken the key from everyone.
  await display.press('ctrl+shift+c')
  await display.findWindow('^Commands$')
  await freeze()
  await display.press('Escape')
  await uncovered()

  await freeze()
  const session = await overlay.context().newCDPSession(overlay)
  session.send('Page.crash').catch(() => {})
  await uncovered()
})

test('no picture of the screen outlives the program, also when that was killed', async () => {
  const pictures = () =>
    readdirSync(environment.TMPDIR, { recursive: true }).filter((name) => String(name).endsWith('.png'))
  await until('the pictures to go', () => pictures().length === 0)
  await until('the page', () => program.output().includes('[screen-ocr] renderer reloaded after crashed'))
  await freeze()
  await until('the picture for the recogniser', () => pictures().length === 1)
  process.kill(program.pid, 'SIGKILL')
  await program.stop()
  expect(pictures()).toHaveLength(1)
  program = await start()
  expect(pictures()).toEqual([])
})
