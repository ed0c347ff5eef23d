/** Gives the main process of an older Electron what the program uses of Electron 45. */
const Module = require('node:module')
const { join } = require('node:path')
const electron = require('electron')

const { app, clipboard: old, nativeImage } = electron

/** https://electronjs.org/docs/api/clipboard-item */
class ClipboardItem {
  #contents
  constructor(contents) {
    this.#contents = contents
  }
  get types() {
    return Object.keys(this.#contents)
  }
  async getType(type) {
    const content = await this.#contents[type]
    return typeof content === 'string' ? new Blob([content], { type }) : content
  }
}

const SYSTEM_FORMAT = /^electron application\/osclipboard;format="(.*)"$/

function clipboardOf(kind) {
  const read = (type) => {
    if (type.startsWith('text/plain')) return old.readText(kind)
    if (type === 'text/html') return old.readHTML(kind)
    if (type === 'text/rtf') return old.readRTF(kind)
    if (type.startsWith('image/')) return new Blob([old.readImage(kind).toPNG()], { type })
    return new Blob([old.readBuffer(type)], { type })
  }
  return {
    clear: () => old.clear(kind),
    has: async (type) => old.availableFormats(kind).includes(type),
    readText: async () => old.readText(kind),
    writeText: async (text) => old.writeText(text, kind),
    async read() {
      const types = old.availableFormats(kind)
      return types.length > 0 ? [new ClipboardItem(Object.fromEntries(types.map((type) => [type, read(type)])))] : []
    },
    async write(items) {
      const known = {}
      const others = []
      for (const item of items) {
        for (const type of item.types) {
          const bytes = Buffer.from(await (await item.getType(type)).arrayBuffer())
          if (type.startsWith('text/plain')) known.text = bytes.toString()
          else if (type === 'text/html') known.html = bytes.toString()
          else if (type === 'text/rtf') known.rtf = bytes.toString()
          else if (type.startsWith('image/')) known.image = nativeImage.createFromBuffer(bytes)
          // Without the header that it writes by itself.
          else if (type.endsWith('"HTML Format"')) known.html = bytes.toString().replace(/^[^<]*/, '')
          else others.push([SYSTEM_FORMAT.exec(type)?.[1] ?? type, bytes])
        }
      }
      // Each call replaces what the one before has written.
      if (Object.keys(known).length > 0) old.write(known, kind)
      else for (const [format, bytes] of others) old.writeBuffer(format, bytes, kind)
    },
  }
}
const clipboard = clipboardOf('clipboard')
if (process.platform === 'linux') clipboard.selection = clipboardOf('selection')

const LEVELS = ['debug', 'info', 'warning', 'error']
app.on('web-contents-created', (_event, contents) => {
  contents.on('console-message', (event, level, message, lineNumber, sourceId) => {
    Object.assign(event, { level: LEVELS[level], message, lineNumber, sourceId })
  })
})

app.whenReady().then(() => {
  const { screen } = electron
  screen.screenToDipPoint ??= ({ x, y }) => {
    const { scaleFactor } = screen.getPrimaryDisplay()
    return { x: Math.round(x / scaleFactor), y: Math.round(y / scaleFactor) }
  }
})

const newer = Object.create(electron, { clipboard: { value: clipboard }, ClipboardItem: { value: ClipboardItem } })
const load = Module._load
Module._load = (name, ...rest) => (name === 'electron' ? newer : load(name, ...rest))

// The database's ready parts want a newer Node-API.
const { dlopen } = process
process.dlopen = (module, path, ...rest) =>
  dlopen(module, /better-sqlite3.prebuilds/.test(path) ? join(__dirname, 'sqlite.node') : path, ...rest)
