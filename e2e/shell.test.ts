import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { electron } from '../scripts/real-electron/places.ts'
import { type Display, end, openDisplay, until } from './support/display.ts'
import { removeFolder } from './support/remove-folder.ts'

/** What Chromium and the display do for the shell, seen through a program that runs what it is told. */
const PROGRAM = `
const electron = require('electron')
const { createInterface } = require('node:readline')
const kept = {}
electron.app.on('window-all-closed', () => {})
createInterface({ input: process.stdin }).on('line', async (line) => {
  const code = JSON.parse(line)
  await electron.app.whenReady()
  const work = new (async () => {}).constructor('electron', 'kept', 'require', code)
  const answer = await work(electron, kept, require).then((value) => ({ value }), (failure) => ({ failure: String(failure) }))
  console.log('answer ' + JSON.stringify(answer))
})`

const SHELLS: [name: string, command: string, ...values: string[]][] = [
  ['the stand-in', process.execPath, join(import.meta.dirname, '../desktop-stand-in/run.ts')],
]
if (existsSync(electron)) SHELLS.push(['the real Electron', electron, '--no-sandbox'])

describe.each(SHELLS)('%s', (_name, command, ...values) => {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'))
  const page = (name: string, body: string) =>
    writeFileSync(join(folder, name), `<!doctype html><meta charset=utf-8>${body}`)
  let display: Display
  let program: ReturnType<typeof spawn>
  // biome-ignore lint/suspicious/noExplicitAny: whatever the code answers
  let ask: (code: string) => Promise<any>

  beforeAll(async () => {
    writeFileSync(join(folder, 'package.json'), '{"name":"shell-test","version":"1.0.0","main":"main.js"}')
    writeFileSync(join(folder, 'main.js'), PROGRAM)
    display = await openDisplay('1200x800')
    program = spawn(command, [...values, folder, `--user-data-dir=${join(folder, 'data')}`], {
      env: { ...process.env, DISPLAY: display.name },
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    const answers: ((answer: { value: unknown; failure?: string }) => void)[] = []
    createInterface({ input: program.stdout as NodeJS.ReadableStream }).on('line', (line) => {
      if (line.startsWith('answer ')) answers.shift()?.(JSON.parse(line.slice(7)))
    })
    ask = async (code) => {
      program.stdin?.write(`${JSON.stringify(code)}\n`)
      const { value, failure } = await new Promise<{ value: unknown; failure?: string }>((resolve) =>
        answers.push(resolve),
      )
      if (failure) throw new Error(failure)
      return value
    }
  })
  afterAll(async () => {
    await end(program)
    await display.stop()
    removeFolder(folder)
  })

  /** The colour that the display shows at a place, as "#rrggbb". */
  const colourAt = (x: number, y: number) =>
    ask(`
    const [{ thumbnail }] = await electron.desktopCapturer.getSources({
      types: ['screen'],
      thumbnailSize: electron.screen.getPrimaryDisplay().size,
    })
    const [blue, green, red] = thumbnail.crop({ x: ${x}, y: ${y}, width: 1, height: 1 }).toBitmap()
    return '#' + Buffer.from([red, green, blue]).toString('hex')`)

  const popup = (name: string, colour: string, level: string) => {
    page(
      `${name}.html`,
      `<body style="margin:0;background:${colour}"><script>
    globalThis.heard = []
    for (const type of ['mousemove', 'mousedown', 'mouseleave'])
      document.documentElement.addEventListener(type, ({ clientX, clientY }) => heard.push([type, clientX, clientY].join()))
  </script>`,
    )
    return ask(`
    const window = new electron.BrowserWindow({ x: 100, y: 100, width: 200, height: 100, show: false, frame: false, focusable: false })
    kept.${name} = window
    await window.loadFile(${JSON.stringify(join(folder, `${name}.html`))})
    window.showInactive()
    window.setAlwaysOnTop(true, '${level}')`)
  }

  test('a window that is moved to the top lies above one of a higher level', async () => {
    await popup('overlay', '#ff0000', 'screen-saver')
    await until('the overlay', async () => (await colourAt(150, 150)) === '#ff0000')
    await popup('lower', '#0000ff', 'floating')
    await ask('kept.lower.setBounds({ x: 150, y: 100 }); kept.lower.moveTop()')
    await until('the popup', async () => (await colourAt(340, 150)) === '#0000ff')
    expect(await colourAt(250, 150)).toBe('#0000ff')
  })

  // On the real Electron, the captions' own test clicks through to another program.
  test.runIf(command !== electron)(
    'clicks go through a window that ignores the mouse, to the window below',
    async () => {
      await popup('below', '#00ff00', 'floating')
      await ask('kept.overlay.moveTop(); kept.overlay.setIgnoreMouseEvents(true, { forward: true })')
      const heard = (name: string) => ask(`return kept.${name}.webContents.executeJavaScript('heard')`)
      await display.run('xdotool', 'mousemove', '120', '130', 'click', '1')
      await until('the click below', async () => (await heard('below')).includes('mousedown,20,30'))
      expect(await heard('overlay')).toEqual([])
      await ask('kept.overlay.setIgnoreMouseEvents(false)')
      await display.run('xdotool', 'mousemove', '121', '131', 'click', '1')
      await until('its own click', async () => (await heard('overlay')).includes('mousedown,21,31'))
    },
  )

  test('a hidden window without scripts prints its page, in the size that the page asks for', async () => {
    page(
      'print.html',
      '<style>@page{size:400px 300px;margin:0}</style><body>Printed<script>document.body.textContent = "changed"</script>',
    )
    const file = join(folder, 'printed.pdf')
    await ask(`
    const window = new electron.BrowserWindow({ show: false, webPreferences: { javascript: false, sandbox: true } })
    await window.loadFile(${JSON.stringify(join(folder, 'print.html'))})
    const options = { printBackground: true, preferCSSPageSize: true, margins: { top: 0, bottom: 0, left: 0, right: 0 } }
    require('node:fs').writeFileSync(${JSON.stringify(file)}, await window.webContents.printToPDF(options))
    window.destroy()`)
    expect(execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' }).trim()).toBe('Printed')
    expect(execFileSync('pdfinfo', [file], { encoding: 'utf8' })).toMatch(/Page size: +(299|300)\S* x 22[45]/)
  })

  test('a page captures the screen as the program grants it, without a click', async () => {
    page('sound.html', '<body>')
    const capture = `navigator.mediaDevices.getDisplayMedia({ video: true, audio: true }).then((stream) => {
    const [track] = stream.getVideoTracks()
    const isLive = track.readyState === 'live'
    track.stop()
    return isLive
  }).catch(({ name }) => name)`
    await ask(`
    kept.sound = new electron.BrowserWindow({ show: false })
    await kept.sound.loadFile(${JSON.stringify(join(folder, 'sound.html'))})`)
    const run = () => ask(`return kept.sound.webContents.executeJavaScript(${JSON.stringify(capture)})`)
    expect(await run()).toBe('NotSupportedError')
    await ask(`
    electron.session.defaultSession.setDisplayMediaRequestHandler(async (request, answer) => {
      const [video] = await electron.desktopCapturer.getSources({ types: ['screen'] })
      answer({ video, audio: 'loopback' })
    })`)
    expect(await run()).toBe(true)
  })

  test('dialogs are answered by keyboard, and a file is only replaced when that was meant', async () => {
    const press = async (title: string, ...keys: string[]) => {
      const shown = () => display.run('xdotool', 'search', '--onlyvisible', '--name', `^${title}$`).catch(() => '')
      const focused = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '')
      await until(`the dialog ${title}`, async () => (await shown()) && (await focused()) === title)
      await display.press(...keys)
    }
    const question = ask(
      `return electron.dialog.showMessageBox({ title: 'Sure', message: 'Run it?', buttons: ['Run', 'Leave'], defaultId: 0, cancelId: 1 })`,
    )
    await press('Sure', 'Return')
    expect(await question).toEqual({ response: 0, checkboxChecked: false })

    writeFileSync(join(folder, 'kept.txt'), '')
    const saving = ask(
      `return electron.dialog.showSaveDialog({ title: 'Keep', defaultPath: ${JSON.stringify(join(folder, 'kept.txt'))} })`,
    )
    await press('Keep', 'Return')
    await display.type('new')
    await display.press('Return')
    expect(await saving).toEqual({ canceled: false, filePath: join(folder, 'new.txt') })

    const opening = ask(
      `return electron.dialog.showOpenDialog({ title: 'Take', defaultPath: ${JSON.stringify(folder)} })`,
    )
    await press('Take', 'Escape')
    expect(await opening).toEqual({ canceled: true, filePaths: [] })
  })

  // Xvfb has a single output, and Electron counts outputs.
  test.runIf(command !== electron)('a monitor that is plugged in becomes a display of its own', async () => {
    const ids = () => ask('return electron.screen.getAllDisplays().map(({ bounds }) => bounds)')
    expect(await ids()).toEqual([{ x: 0, y: 0, width: 1200, height: 800 }])
    const monitors = [
      ['left', 700, 0],
      ['right', 500, 700],
    ]
    await ask(`
    const { default: koffi } = await import(${JSON.stringify(import.meta.resolve('koffi'))})
    const x11 = koffi.load('libX11.so.6')
    const randr = koffi.load('libXrandr.so.2')
    const display = x11.func('void *XOpenDisplay(const char *name)')(null)
    const root = x11.func('unsigned long XDefaultRootWindow(void *display)')(display)
    const atom = x11.func('unsigned long XInternAtom(void *display, const char *name, int isKnown)')
    const set = randr.func('void XRRSetMonitor(void *display, unsigned long window, XRRMonitorInfo *monitor)')
    for (const [name, width, x] of ${JSON.stringify(monitors)}) {
      const size = { x, y: 0, width, height: 800, widthMm: 1, heightMm: 1 }
      set(display, root, { name: atom(display, name, 0), isPrimary: 0, isAutomatic: 0, outputCount: 0, outputs: null, ...size })
    }
    x11.func('int XSync(void *display, int discard)')(display, 0)`)
    await until('both displays', async () => (await ids()).length >= 2)
    expect(await ids()).toEqual(expect.arrayContaining([expect.objectContaining({ x: 700, width: 500 })]))
  })
})
