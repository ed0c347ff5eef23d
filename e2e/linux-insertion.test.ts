import { execFile, execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { keepClipboardIn } from '../desktop-stand-in/clipboard.ts'
import { TextInsertService } from '../src/main/insertion/text-insert-service.ts'
import { ScreenContextService } from '../src/main/screen-context/screen-context-service.ts'
import { getFocusedWindow } from '../src/main/system/focused-window.ts'
import { trackModifierKeys } from '../src/main/system/key-state.ts'
import { NutKeyboardPort } from '../src/main/system/synthetic-keys.ts'
import { followTakeover } from '../src/main/system/x11/clipboard-owner.ts'
import { askX11Display } from '../src/main/system/x11/display.ts'
import { openX11Keyboard, XKB_CORE_KEYBOARD } from '../src/main/system/x11/keyboard.ts'
import { keepUserWaitingOnX11 } from '../src/main/system/x11/keys.ts'
import { chromiumPath } from './support/chromium-path.ts'
import { end, until } from './support/display.ts'
import { openLastingDisplay } from './support/lasting-display.ts'

const run = promisify(execFile)
const xdotool = (...steps: string[]) => run('xdotool', steps)
/** A machine that runs all tests at once is slower to paste than a desktop. */
const service = new TextInsertService({ wait: (milliseconds) => pause(milliseconds * 4) })

const MIXED = `안녕하세요, "세계"! 😀 it’s {a} [b] <c> | \\ ~ é ㅋㅋ\n둘째 줄 끝 👩‍👩‍👧 $& 'x' \`y\``
const LONG = Array.from({ length: 420 }, (_, line) => `${line}번째 줄: 받아쓴 글이 그대로 들어간다`)
  .join('\n')
  .slice(0, 10_000)

/** As the keyboard counts its modifiers. */
const ALT = 8
const SHIFT = 50
/** The first key that may be free, and a sign as it is typed with one. */
const [FREE_KEYS, A] = [136, 0x1000061n]

const CLIPBOARD_OWNER = `
  const { XClipboard } = await import('./e2e/support/x-clipboard.ts')
  await new XClipboard().write(new Map([['text/plain', Buffer.from('of another program')]]))
  setInterval(() => {}, 1000)
`

/** Becomes the owner of each copy itself, some time after it. */
const CLIPBOARD_MANAGER = `
  const { XClipboard } = await import('./e2e/support/x-clipboard.ts')
  const clipboard = new XClipboard()
  let last = ''
  while (true) {
    const text = await clipboard.read().then((formats) => formats.get('text/plain'), () => undefined)
    if (text && text.toString() !== last) await clipboard.write(new Map([['text/plain', text]]))
    last = text?.toString() ?? last
    await new Promise((resolve) => setTimeout(resolve, 10))
  }
`

/** Presses keys over two connections while a thread opens others. */
const PRESSES_BESIDE_THREAD = `
  const { Worker } = await import('node:worker_threads')
  const { openX11Keyboard } = await import('./src/main/system/x11/keyboard.ts')
  const keyboards = [openX11Keyboard(), openX11Keyboard()]
  const thread = new Worker(\`
    import koffi from 'koffi'
    import { parentPort } from 'node:worker_threads'
    const x11 = koffi.load('libX11.so.6')
    const [open, close] = [x11.func('void *XOpenDisplay(void *)'), x11.func('int XCloseDisplay(void *)')]
    parentPort.postMessage('ready')
    while (true) close(open(null))
  \`, { eval: true })
  await new Promise((resolve) => thread.once('message', resolve))
  for (let round = 0; round < 500; round += 1) {
    for (const keyboard of keyboards) keyboard.undisturbed(() => keyboard.press(${SHIFT}))
  }
  process.exit()
`

beforeAll(async () => {
  process.env.DISPLAY = await openLastingDisplay({ windowManager: true })
  const { XClipboard } = await import('./support/x-clipboard.ts')
  keepClipboardIn(new XClipboard())
  await until('a window manager', () => xdotool('get_num_desktops').catch(() => undefined))
})

const focus = async (title: string) => {
  // The search fails when any window of the display vanishes meanwhile.
  const search = () => xdotool('search', '--onlyvisible', '--name', title).catch(() => undefined)
  const window = await until(`the window ${title}`, async () => (await search())?.stdout.trim().split('\n').at(-1))
  await xdotool('windowactivate', '--sync', window)
}

describe('into a text field', () => {
  let browser: Browser
  let page: Page
  let clickedAt = 300
  const value = () => page.inputValue('textarea')
  const holds = (text: string) => vi.waitFor(async () => expect(await value()).toBe(text))

  beforeAll(async () => {
    browser = await chromium.launch({
      executablePath: chromiumPath(),
      headless: false,
      args: ['--ozone-platform=x11'],
      chromiumSandbox: process.getuid?.() !== 0,
    })
    page = await browser.newPage()
    await page.setContent('<title>Field</title><textarea style="width:95vw;height:90vh"></textarea>')
  })
  afterAll(() => browser.close())
  beforeEach(async () => {
    await focus('Field')
    await page.fill('textarea', '')
    // A second click at the same place, after a short test, would select a word.
    clickedAt = 700 - clickedAt
    await xdotool('mousemove', '600', `${clickedAt}`, 'click', '1')
  })

  test.each([
    ['mixed', MIXED],
    ['long', LONG],
  ])('pastes a %s text, and the clipboard comes back whole', async (_, text) => {
    const { clipboard, ClipboardItem } = await import('electron')
    const png = Buffer.from('89504e470d0a1a0a', 'hex')
    const custom = 'electron application/osclipboard;format="application/x-cells"'
    const before = { 'text/plain': 'mine', 'text/html': '<b>mine</b>', 'image/png': new Blob([png]), [custom]: 'cells' }
    await clipboard.write([new ClipboardItem(before)])
    expect(await service.insertText(text)).toMatchObject({
      success: true,
      method: 'clipboard',
      textLength: text.length,
    })
    await holds(text)
    const [item] = await clipboard.read()
    const after = await Promise.all(Object.keys(before).map(async (type) => (await item?.getType(type)) as Blob))
    expect(await Promise.all(after.map((blob) => blob.text()))).toEqual([
      'mine',
      '<b>mine</b>',
      png.toString(),
      'cells',
    ])
  })

  test('leaves alone what the user copies meanwhile', async () => {
    await service.saveClipboard()
    const insertion = service.insertText('ours')
    await until('the paste', async () => (await value()) || undefined)
    await run('sh', ['-c', 'printf theirs | xclip -selection clipboard >/dev/null 2>&1'])
    await insertion
    expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('theirs')
  })

  test('reads the selected text, and the clipboard comes back', async () => {
    await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
    await page.fill('textarea', 'a selection')
    await xdotool('key', 'ctrl+a')
    expect(await new ScreenContextService().captureSelectedText()).toBe('a selection')
    expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('mine')
  })

  test('keeps the text on the clipboard for an application that is busy', async () => {
    await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
    const pid = Number((await xdotool('getactivewindow', 'getwindowpid')).stdout)
    process.kill(pid, 'SIGSTOP')
    setTimeout(() => process.kill(pid, 'SIGCONT'), 1500)
    await new TextInsertService().insertText('late')
    await holds('late')
    expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('mine')
  })

  test('keeps it there as long for a page that is busy in an application that is not', async () => {
    await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
    await page.evaluate(() => {
      setTimeout(() => {
        const end = Date.now() + 4000
        while (Date.now() < end);
      })
    })
    await new TextInsertService().insertText('late')
    await holds('late')
    expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('mine')
  })

  test('a page without a field has not taken the text because its browser has looked at it', async () => {
    await page.locator('textarea').blur()
    const knowing = new TextInsertService({ focusedPlace: async () => 'page' })
    await expect(knowing.insertText('lost')).rejects.toThrow('did not take the text')
  })

  test('types the text when the clipboard’s owner doesn’t answer, and leaves it its clipboard', async () => {
    const owner = spawn(process.execPath, ['--input-type=module', '-e', CLIPBOARD_OWNER], { stdio: 'ignore' })
    onTestFinished(async () => {
      await end(owner)
    })
    const copied = () => run('xclip', ['-selection', 'clipboard', '-o']).then(({ stdout }) => stdout)
    await until('the copy', async () => (await copied().catch(() => '')) === 'of another program' || undefined)
    owner.kill('SIGSTOP')
    const result = await service.insertText('ours').finally(() => owner.kill('SIGCONT'))
    await holds('ours')
    expect(result.method).toBe('keyboard')
    await until('its clipboard', async () => (await copied().catch(() => '')) === 'of another program' || undefined)
  })

  test('pastes beside a clipboard manager that takes each copy over', async () => {
    const manager = spawn(process.execPath, ['--input-type=module', '-e', CLIPBOARD_MANAGER], { stdio: 'ignore' })
    onTestFinished(async () => void (await end(manager)))
    const owner = () => askX11Display()?.ownerOf('CLIPBOARD')
    await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
    const before = owner()
    await until('the manager', () => owner() !== before)
    for (const text of ['one', 'two', 'three']) {
      await page.fill('textarea', '')
      await new TextInsertService().insertText(text)
      await holds(text)
    }
    expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('mine')
  })

  test('waits for no clipboard manager where a command has copied something', async () => {
    const copied = () => run('xclip', ['-selection', 'clipboard', '-o']).then(({ stdout }) => stdout)
    const copy = async (text: string) => {
      await run('sh', ['-c', `printf ${text} | xclip -selection clipboard >/dev/null 2>&1`])
      await until('the copy', async () => (await copied().catch(() => '')) === text)
    }
    await copy('theirs')
    const takenOver = followTakeover('clipboard')
    await copy('ours')
    const began = performance.now()
    await takenOver()
    expect(performance.now() - began).toBeLessThan(200)
  })

  test('leaves what is too large to be given back with its owner', async () => {
    await run('sh', ['-c', 'head -c 20000000 /dev/zero | xclip -selection clipboard >/dev/null 2>&1'])
    await service.insertText('ours')
    await holds('ours')
    const options = { encoding: 'buffer', maxBuffer: 2 ** 25 } as const
    expect((await run('xclip', ['-selection', 'clipboard', '-o'], options)).stdout).toHaveLength(20_000_000)
    // Everything after this would be typed.
    await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
  })

  test.each(['us', 'de'])('waits for a shortcut that is still held, in the layout %s', async (layout) => {
    onTestFinished(async () => void (await run('setxkbmap', ['us'])))
    await run('setxkbmap', [layout])
    trackModifierKeys()
    await xdotool('keydown', '108')
    setTimeout(() => void xdotool('keyup', '108'), 500)
    await service.insertText('held')
    await holds('held')
  })

  test.each([
    ['Latch', 'clipboard'],
    ['Latch', 'keyboard'],
    ['Lock', 'clipboard'],
    ['Lock', 'keyboard'],
  ] as const)('writes plainly after a sticky Alt (%s, %s)', async (kind, method) => {
    const keyboard = openX11Keyboard()
    const set = `int Xkb${kind}Modifiers(void *display, unsigned int device, unsigned int affected, unsigned int value)`
    const setAlt = (value: number) => {
      keyboard?.x11.func(set)(keyboard.display, XKB_CORE_KEYBOARD, ALT, value)
      keyboard?.synchronise()
    }
    setAlt(ALT)
    await service.insertText('sticky', method).finally(() => setAlt(0))
    await holds('sticky')
  })

  // Their user's key comes from another keyboard than those of programs.
  test.each([
    ['slow', 2],
    ['bounce', 4],
  ])('writes beside %s keys', async (_, aid) => {
    const keyboard = openX11Keyboard()
    if (!keyboard) throw new Error('No X display')
    const { foreign, x11, display } = keyboard
    const change = x11.func(
      'int XkbChangeEnabledControls(void *display, unsigned int device, unsigned int, unsigned int)',
    )
    const setAid = (value: number) => {
      change(display, XKB_CORE_KEYBOARD, aid, value)
      keyboard.synchronise()
    }
    const hands = foreign.load('libXi.so.6').func('void *XOpenDevice(void *display, unsigned long id)')(display, 7)
    const touch = foreign
      .load('libXtst.so.6')
      .func(
        'int XTestFakeDeviceKeyEvent(void *display, void *device, unsigned int key, int down, void *, int, unsigned long)',
      )
    setAid(aid)
    onTestFinished(() => setAid(0))
    for (const isDown of [1, 0]) touch(display, hands, SHIFT, isDown, null, 0, 0)
    keyboard.synchronise()
    await service.insertText('a book', 'keyboard')
    await holds('a book')
  })

  test.each(['ru', 'ru,us'])(
    'pastes and copies without delay where the layout %s writes no V and no C',
    async (layout) => {
      onTestFinished(async () => void (await run('setxkbmap', ['us'])))
      await run('setxkbmap', [layout])
      const { method, durationMs } = await service.insertText('Привет,\nworld')
      expect(method).toBe('clipboard')
      expect(durationMs).toBeLessThan(4000)
      await holds('Привет,\nworld')
      await page.locator('textarea').selectText()
      expect(await new ScreenContextService().captureSelectedText()).toBe('Привет,\nworld')
    },
  )

  test('waits for a key that goes down just before the paste, as that of the next dictation does', async () => {
    let isPressed = false
    const interrupted = new TextInsertService({
      async wait(milliseconds) {
        await pause(milliseconds)
        if (isPressed) return
        isPressed = true
        await xdotool('keydown', '108')
        setTimeout(() => void xdotool('keyup', '108'), 700)
      },
    })
    await interrupted.insertText('one sentence')
    await holds('one sentence')
  })

  test('writes once into a spreadsheet’s cell, also where the next dictation’s key goes down right behind it', async () => {
    const keyboard = new NutKeyboardPort()
    const type = keyboard.type.bind(keyboard)
    keyboard.type = async (...values) => {
      keyboard.type = type
      await type(...values)
      await xdotool('keydown', '108')
      setTimeout(() => void xdotool('keyup', '108'), 700)
    }
    await page.fill('textarea', '+ what the cells above add')
    await xdotool('key', 'ctrl+Home')
    await new TextInsertService({ keyboard, focusedPlace: async () => 'cell' }).insertText('one cell')
    await holds('one cell what the cells above add')
  })

  test('loses nothing to keys that go down while it types, and types on when they are up again', async () => {
    const text = 'abc '.repeat(500)
    const taps = Array<string[]>(20).fill(['keydown', '37', 'sleep', '0.01', 'keyup', '37', 'sleep', '0.03'])
    const pressing = xdotool(...taps.flat(), 'keydown', '37', 'sleep', '0.7', 'keyup', '37')
    await service.insertText(text, 'keyboard')
    await pressing
    await holds(text)
  })

  test('types any text with keys, and replaces before the caret', async () => {
    await service.insertText(MIXED, 'keyboard')
    await holds(MIXED)
    await page.fill('textarea', '이건 teh')
    await service.replaceBeforeCaret(3, 'the')
    await holds('이건 the')
  })

  test('types where a run that was killed has left its characters under all free keys, and takes them away', async () => {
    const keyboard = openX11Keyboard()
    const before = keyboard?.readMapping(FREE_KEYS)
    if (!keyboard || !before) throw new Error('No display')
    const { signs, width, count } = before
    const left = signs.map((sign, place) => {
      const first = place - (place % width)
      return place < first + 2 && signs.subarray(first, first + width).every((other) => other === 0n) ? A : sign
    })
    const change = 'int XChangeKeyboardMapping(void *display, int first, int width, void *signs, int count)'
    keyboard.x11.func(change)(keyboard.display, FREE_KEYS, width, left, count)
    keyboard.synchronise()
    await service.insertText('again', 'keyboard')
    await holds('again')
    expect(keyboard.readMapping(FREE_KEYS).signs).toEqual(signs)
  })

  test('types small letters under Caps Lock too, which stays on', async () => {
    await xdotool('key', 'Caps_Lock')
    await service.insertText('Ab é д ', 'keyboard')
    await xdotool('key', 'c', 'Caps_Lock', 'c')
    await holds('Ab é д Cc')
  })

  test('replaces nothing under a key that is just going down, or that it has not heard of', async () => {
    await page.fill('textarea', 'teh')
    const replace = () => service.replaceBeforeCaret(3, 'the', 'clipboard', { unlessTyping: true })
    await xdotool('keydown', 'w')
    const { success } = await replace().finally(() => xdotool('keyup', 'w'))
    expect(success).toBe(false)
    await vi.waitFor(async () => expect(await value()).toMatch(/^tehw+$/))
    await page.fill('textarea', 'teh')
    await replace()
    await holds('the')

    const keysKnownUntil = performance.now()
    await xdotool('key', 'x')
    const unaware = { unlessTyping: true, keysKnownUntil: () => keysKnownUntil }
    expect((await service.replaceBeforeCaret(3, 'teh', 'clipboard', unaware)).success).toBe(false)
    await holds('thex')
  })

  test('holds the user’s keys for a second at most, even while this program stands still', async () => {
    await page.evaluate("document.querySelector('textarea').oninput = () => { window.arrivedAt = Date.now() }")
    const heldAt = Date.now()
    expect(keepUserWaitingOnX11()).toBe(true)
    execFileSync('xdotool', ['key', 'x', 'sleep', '2.5'])
    const arrivedAt = await page.evaluate<number>('window.arrivedAt')
    expect(arrivedAt - heldAt).toBeGreaterThan(500)
    expect(arrivedAt - heldAt).toBeLessThan(1500)
    expect(await value()).toBe('x')
  })

  test('loses no key of a long text to an application that is busy', async () => {
    const pid = Number((await xdotool('getactivewindow', 'getwindowpid')).stdout)
    process.kill(pid, 'SIGSTOP')
    setTimeout(() => process.kill(pid, 'SIGCONT'), 2000)
    // Each change of the keys' characters keeps the window manager busy, which the next test would wait for.
    const text = LONG.slice(0, 150) + 'abc '.repeat(100)
    await service.insertText(text, 'keyboard')
    await holds(text)
  })

  test('types nothing into a window that takes the focus at the last moment', async () => {
    const other = spawn('xterm', ['-T', 'Other', '-e', 'cat'])
    await focus('Other')
    const otherWindow = getFocusedWindow()
    await focus('Field')
    expect(getFocusedWindow()).not.toBe(otherWindow)
    const hasty = new TextInsertService({ wait: () => focus('Other') })
    await expect(hasty.insertText('secret')).rejects.toThrow('another window')
    await end(other)
    expect(await value()).toBe('')
  })
})

test.each([
  ['pastes', 'clipboard', LONG],
  ['types', 'keyboard', MIXED],
] as const)('%s into a terminal, which runs nothing by itself', async (_, method, text) => {
  const folder = mkdtempSync(join(tmpdir(), 'terminal-'))
  const file = join(folder, 'typed')
  const terminal = spawn('xterm', ['-u8', '-T', 'Terminal', '-e', `stty raw -echo; cat > ${file}`], {
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  })
  await focus('Terminal')
  await until('the terminal', () => vi.waitFor(() => readFileSync(file, 'utf8') === ''))
  expect(await new ScreenContextService().captureSelectedText()).toBeNull()
  await service.insertText(text, method)
  const typed = () => readFileSync(file, 'utf8').replaceAll('\r', '\n')
  await until('the text', () => typed().length >= text.length || undefined).catch(() => {})
  expect(typed()).toBe(text.replaceAll('\n', ' '))
  await end(terminal)
  rmSync(folder, { recursive: true })
})

// The user's keys are held back for a moment only, and a machine may be too busy for an editor to paste in it.
test('keeps what is typed at the moment of a replacement behind it, in an editor that pastes late', {
  retry: 3,
}, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'editor-'))
  const file = join(folder, 'letter')
  const environment = { ...process.env, HOME: folder, GSETTINGS_BACKEND: 'memory' }
  const editor = spawn('mousepad', ['--disable-server', file], { env: environment })
  await focus('letter')
  const hands = spawn('xdotool', ['-'])
  const keyboard = new NutKeyboardPort()
  const paste = keyboard.paste.bind(keyboard)
  keyboard.paste = async (...values) => {
    await paste(...values)
    hands.stdin.write('key x\n')
  }
  const hasty = new TextInsertService({ keyboard })
  const rounds = 8
  for (let round = 0; round < rounds; round += 1) {
    await xdotool('type', 'teh ')
    await hasty.replaceBeforeCaret(4, 'the ', 'clipboard', { unlessTyping: true })
    // On a busy machine the key comes late, and would be in the way of the next replacement.
    await pause(200)
  }
  await xdotool('key', 'ctrl+s')
  const saved = await until('the letter', () => existsSync(file) && readFileSync(file, 'utf8').trim())
  await Promise.all([end(hands), end(editor)])
  rmSync(folder, { recursive: true })
  expect(saved).toBe('the x'.repeat(rounds))
})

test('never freezes the display while another thread opens a connection to it', async () => {
  const values = ['--import', './desktop-stand-in/register.ts', '--input-type=module', '-e', PRESSES_BESIDE_THREAD]
  await run(process.execPath, values, { timeout: 20_000 })
})

test('fails when the application never takes the text, and gives the clipboard back', async () => {
  await run('sh', ['-c', 'printf mine | xclip -selection clipboard >/dev/null 2>&1'])
  const ignoring = '*VT100.translations: #override Ctrl <Key>v: ignore()\\nShift <Key>Insert: ignore()'
  const terminal = spawn('xterm', ['-T', 'Deaf', '-xrm', ignoring, '-e', 'cat'])
  await focus('Deaf')
  await expect(new TextInsertService().insertText('lost')).rejects.toThrow('did not take the text')
  expect((await run('xclip', ['-selection', 'clipboard', '-o'])).stdout).toBe('mine')
  await end(terminal)
})
