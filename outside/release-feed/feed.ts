import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface ReleaseFeed {
  /** The "latest" folder. */
  url: string
  publicKeyPem: string
  /** What is served, by path; a test may exchange any of it. */
  files: Map<string, string | Buffer>
  /** Whether installers break off on their way. */
  isCut: boolean
  /** Uploads a version as its publisher does. */
  release(version: string, installer: string, key?: KeyObject): void
  setPolicy(policy: object): void
  stop(): void
}

export const sha512 = (text: string) => createHash('sha512').update(text).digest('base64')

export function manifestOf(version: string, installer: string): string {
  const name = `setup-${version}.exe`
  const digest = sha512(installer)
  return `version: ${version}
files:
  - url: ${name}
    sha512: ${digest}
    size: ${installer.length}
path: ${name}
sha512: ${digest}
releaseDate: '2026-01-01T00:00:00.000Z'
`
}

/** A release feed on this machine, with a key pair that was made for it. */
export async function startReleaseFeed(): Promise<ReleaseFeed> {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const files = new Map<string, string | Buffer>()
  const server = createServer((request, response) => {
    const file = files.get(new URL(request.url ?? '', 'http://feed').pathname)
    response.writeHead(file === undefined ? 404 : 200, file === undefined ? {} : { 'content-length': file.length })
    if (feed.isCut && file && request.url?.includes('/setup-'))
      response.write(file.slice(0, 10), () => response.destroy())
    else response.end(file)
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  const feed: ReleaseFeed = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/latest`,
    publicKeyPem: publicKey.export({ type: 'spki', format: 'pem' }) as string,
    files,
    isCut: false,
    release(version, installer, key = privateKey) {
      const manifest = manifestOf(version, installer)
      files.set('/latest/latest.yml', manifest)
      files.set(`/latest/setup-${version}.exe`, installer)
      files.set(`/${version}/latest.yml`, manifest)
      files.set(`/${version}/latest.yml.sig`, `${sign(null, Buffer.from(manifest), key).toString('base64')}\n`)
    },
    setPolicy: (policy) => void files.set('/latest/update-policy.json', JSON.stringify(policy)),
    stop() {
      server.closeAllConnections()
      server.close()
    },
  }
  return feed
}
