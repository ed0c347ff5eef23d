/** What the program uses of Node 18, for the Electron 22 that Wine can run. */
;(() => {
  const { Blob } = require('node:buffer')
  const { Socket } = require('node:net')
  const os = require('node:os')
  const stream = require('node:stream')
  if (globalThis.Blob) return

  Object.assign(globalThis, require('node:stream/web'), { Blob })
  globalThis.File = class File extends Blob {
    constructor(parts, name, options) {
      super(parts, options)
      this.name = name
    }
  }
  for (const name of ['fetch', 'Headers', 'Request', 'Response', 'FormData']) {
    Object.defineProperty(globalThis, name, { configurable: true, get: () => require('undici')[name] })
  }
  // Windows can keep a connection alive, and Wine refuses to.
  Socket.prototype.setKeepAlive = function () {
    return this
  }
  os.availableParallelism = () => os.cpus().length
  // It knows no streams of the web yet, of which the client for HTTP asks it.
  const { finished } = stream
  stream.finished = (one, ...rest) => {
    if (one.on) return finished(one, ...rest)
    setImmediate(rest.at(-1))
    return () => {}
  }
})()
