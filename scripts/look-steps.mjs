import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDisplay } from '../e2e/support/display.ts'
import { startProgram } from '../e2e/support/program.ts'
import { SPEECH } from '../e2e/support/stand-ins.ts'
import { openWindowsMachine, windowsPath } from '../e2e/support/windows/machine.ts'
import { startWindowsProgram } from '../e2e/support/windows/program.ts'
import { prepareElectron, prepareWindowsElectron } from './real-electron/electron.mjs'
import { prepareProgram } from './real-electron/program.mjs'

const HELP = `Starts the program on a display of its own, does the steps in order, and ends it.

  node scripts/look.mjs [--language en] [--theme dark] [--size 1400x900] [--settings FILE.json] STEP …

  shot FILE.png              the whole display
  shot-page WINDOW FILE.png  one window's page: "main", or a popup such as "recording-tip"
  click TEXT                 what the main window shows with that text, or a CSS selector after "css="
  press KEY[,KEY]            real keys, as xdotool names them: ctrl+a, Escape
  hold KEY / release KEY     one real key
  type TEXT                  real key strokes
  wait MILLISECONDS
  eval WINDOW CODE           prints what the code gives in that page; \`desktopApi\` is there
  output                     prints the program's log so far

With --windows first it runs as a Windows program, under Wine, and there are these steps more; its windows are no part
of the display's picture, only of "shot-page":

  open TITLE PROGRAM         another Windows program, such as "open Notepad notepad" or "open WordPad wordpad"
  text                       prints what the focused field holds; "fill TEXT" sets it
  clipboard                  prints the clipboard's formats, with their bytes in Base64
  engine JSON                steers the speech engine, as in '{"text": "What was said"}'; "hold Alt_R" dictates`

const steps = process.argv.slice(2)
const settings = {}
let size
const isWindows = steps[0] === '--windows'
if (isWindows) steps.shift()
while (steps[0]?.startsWith('--')) {
  const option = steps.shift().slice(2)
  if (option === 'help') break
  const value = steps.shift()
  if (option === 'size') size = value
  else if (option === 'settings') Object.assign(settings, JSON.parse(readFileSync(value, 'utf8')))
  else settings[option] = value
}
if (steps.length === 0) {
  console.log(HELP)
  process.exit()
}

// A build of its own, so that several can look at once while the sources change.
const folder = mkdtempSync(join(tmpdir(), 'vyra-look-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
try {
  await (isWindows ? prepareWindowsElectron() : prepareElectron())
  await (isWindows ? prepareProgram('win32-x64') : prepareProgram('linux-x64', folder))
} catch (failure) {
  console.error(failure.message)
  process.exit(1)
}

const display = await openDisplay(size)
const machine = isWindows && (await openWindowsMachine(display))
const program = await (machine
  ? startWindowsProgram(machine, {
      settings,
      args: ['--autostart'],
      environment: { MICROPHONE_WAV: windowsPath(SPEECH) },
    })
  : startProgram({ settings, display, program: folder }))
const pageOf = (name) => (name === 'main' ? program.main : program.popup(name))
const take = () => steps.shift() ?? ''

const actions = {
  shot: () => display.screenshot(take()),
  'shot-page': async () => {
    const page = await pageOf(take())
    writeFileSync(take(), await page.screenshot())
  },
  click: () => {
    const what = take()
    const found = what.startsWith('css=') ? program.main.locator(what) : program.main.getByText(what)
    return found.first().click({ timeout: 5000 })
  },
  press: () => display.press(...take().split(',')),
  hold: () => display.run('xdotool', 'keydown', take()),
  release: () => display.run('xdotool', 'keyup', take()),
  type: () => display.type(take()),
  wait: () => new Promise((resolve) => setTimeout(resolve, Number(take()))),
  eval: async () => {
    const page = await pageOf(take())
    console.log(JSON.stringify(await page.evaluate(take()), null, 2))
  },
  output: () => console.log(program.output()),
  ...(machine && {
    open: () => machine.open(take(), take()),
    text: async () => console.log(await machine.desk.text()),
    fill: () => machine.desk.fill(take()),
    clipboard: async () => console.log(await machine.desk.clipboard()),
    engine: () => writeFileSync(join(machine.folder, 'speech-engine.json'), take()),
  }),
}

try {
  await program.main.waitForLoadState('networkidle')
  while (steps.length > 0) {
    const step = take()
    if (!actions[step]) throw new Error(`There is no step "${step}"\n${HELP}`)
    await actions[step]()
  }
} catch (failure) {
  console.error(failure.message)
  console.error(program.output().split('\n').slice(-30).join('\n'))
  process.exitCode = 1
} finally {
  await program.stop()
  if (machine) await machine.stop()
  await display.stop()
}
