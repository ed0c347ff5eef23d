/** What the program uses of Node 24, for the Node of an older Electron. */
;(() => {
  const crypto = require('node:crypto')
  const fs = require('node:fs')
  const tls = require('node:tls')

  crypto.hash ??= (algorithm, data, encoding = 'hex') => crypto.createHash(algorithm).update(data).digest(encoding)
  fs.openAsBlob ??= async (path, options) => new Blob([fs.readFileSync(path)], options)
  process.getBuiltinModule ??= (name) => require(name)
  globalThis.File ??= require('node:buffer').File
  globalThis.crypto ??= crypto.webcrypto
  if (!globalThis.WebSocket) {
    Object.defineProperty(globalThis, 'WebSocket', { configurable: true, get: () => require('undici').WebSocket })
  }

  // Electron with Node 18 may hang as it ends when what a registry watches was just collected (nodejs/node#47748).
  // Packages only free memory and unread answers with it.
  globalThis.FinalizationRegistry = class {
    register() {}
    unregister() {}
  }
  // Node's own has such a registry.
  AbortSignal.timeout = (delay) => {
    const limit = new AbortController()
    const reason = Object.assign(new Error('The operation was aborted due to timeout'), { name: 'TimeoutError' })
    setTimeout(() => limit.abort(reason), delay).unref()
    return limit.signal
  }

  // Electron began to heed this variable later.
  const { NODE_EXTRA_CA_CERTS } = process.env
  if (NODE_EXTRA_CA_CERTS) {
    const { createSecureContext } = tls
    tls.createSecureContext = (options) => {
      const secure = createSecureContext(options)
      if (!options?.ca) secure.context.addCACert(fs.readFileSync(NODE_EXTRA_CA_CERTS))
      return secure
    }
  }
})()
