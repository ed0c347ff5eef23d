import { EventEmitter } from 'node:events'
import * as http from 'node:http'
import * as https from 'node:https'
import type { ClientRequestConstructorOptions } from 'electron'

/** Node's own request, with redirects told instead of followed, as the updater asks for them. */
class ClientRequest extends EventEmitter {
  readonly #request: http.ClientRequest

  constructor(options: ClientRequestConstructorOptions | string) {
    super()
    const { url, protocol, session: _session, ...more } = typeof options === 'string' ? { url: options } : options
    const { request } = (url ?? protocol)?.startsWith('https:') ? https : http
    const given = { protocol, ...more } as http.RequestOptions
    this.#request = url ? request(url, given) : request(given)
    this.#request.on('error', (error) => this.emit('error', error))
    this.#request.on('response', (response) => {
      // A connection that breaks is the request's error too.
      response.on('error', (error) => this.emit('error', error))
      const { statusCode = 0, headers } = response
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.resume()
        const target = new URL(headers.location, `${this.#request.protocol}//${this.#request.host}`).href
        this.emit('redirect', statusCode, this.#request.method, target, headers)
      } else {
        this.emit('response', response)
      }
    })
  }

  setHeader(name: string, value: string): void {
    this.#request.setHeader(name, value)
  }

  abort(): void {
    this.#request.destroy()
    this.emit('abort')
  }

  write(chunk: string | Buffer): void {
    this.#request.write(chunk)
  }

  end(chunk?: string | Buffer): this {
    this.#request.end(chunk)
    return this
  }
}

export const net = {
  request: (options: ClientRequestConstructorOptions | string) => new ClientRequest(options),
}

/** macOS' own updater; nothing happens in it here. */
export const autoUpdater = new EventEmitter()
