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
