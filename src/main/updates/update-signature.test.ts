import { generateKeyPairSync, sign } from 'node:crypto'
import { expect, test } from 'vitest'
import { readSignedManifest, verifyDownloadedUpdate } from './update-signature.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const publicKeyPem = publicKey.export({ type: 'spki', format: 'pem' }) as string
const manifest = `version: '1.1.0'\r\nfiles:\n  - sha512: other\nsha512: "abc+/=="\n`
const signatureOf = (text: string) => sign(null, Buffer.from(text), privateKey).toString('base64')

test('reads only what the publisher signed, byte for byte', () => {
  const signature = signatureOf(manifest)
  const read = (text: string, given = signature, key = publicKeyPem) =>
    readSignedManifest({ manifest: text, signature: given, publicKeyPem: key })
  expect(read(manifest, `\n${signature}\n`)).toEqual({ version: '1.1.0', sha512: 'abc+/==' })
  expect(read(`${manifest}\n`)).toBeUndefined()
  expect(read(manifest, signature.slice(4))).toBeUndefined()
  expect(read(manifest, signature, '')).toBeUndefined()
  const withoutDigest = 'version: 1.1.0\nfiles:\n  - a\n  sha512: abc\n'
  expect(read(withoutDigest, signatureOf(withoutDigest))).toBeUndefined()
})

test('a build without a key refuses every update', () => {
  expect(readSignedManifest({ manifest, signature: signatureOf(manifest) })).toBeUndefined()
})

test.each([
  ['1.1.0', 'abc+/==', undefined],
  ['v1.1.0', 'abc+/==', '서명된 버전(1.1.0)이 받은 버전(v1.1.0)과 다름'],
  ['1.1.0', 'ABC+/==', '설치 파일 sha512 가 서명된 latest.yml 과 다름'],
])('judges an installer of %s with the digest %s', async (version, digest, reason) => {
  const files: Record<string, string> = {
    'http://feed/latest.yml': manifest,
    'http://feed/latest.yml.sig': signatureOf(manifest),
  }
  const input = { version, installerPath: 'setup.exe', manifestUrl: 'http://feed/latest.yml', publicKeyPem }
  const fetchText = async (url: string) => files[url] ?? ''
  expect(await verifyDownloadedUpdate({ ...input, fetchText, hashFile: async () => digest })).toBe(reason)
})
