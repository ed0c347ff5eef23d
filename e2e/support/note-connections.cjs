/** Loaded into a Node process before its own code: notes each connection that would leave this machine, and refuses it. */
const { appendFileSync } = require('node:fs')
const { Socket } = require('node:net')

const HERE = /^(localhost|127\.|::1$)/
const { connect } = Socket.prototype
Socket.prototype.connect = function (...values) {
  const [first, second] = Array.isArray(values[0]) ? values[0] : values
  const { host, port, path } = typeof first === 'object' ? first : { host: second, port: first }
  if (path || !host || HERE.test(host)) return connect.apply(this, values)
  appendFileSync(process.env.CONNECTIONS_LOG, `${host}:${port}\n`)
  process.nextTick(() => this.destroy(new Error(`The test refuses ${host}`)))
  return this
}
