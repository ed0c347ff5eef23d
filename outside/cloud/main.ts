import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBackend } from './backend.ts'
import { makeCertificate } from './certificate.ts'

const certificate = makeCertificate()
const folder = mkdtempSync(join(tmpdir(), 'vyra-cloud-'))
const certificateFile = join(folder, 'certificate.pem')
writeFileSync(certificateFile, certificate.cert)
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => process.exit())

const backend = await startBackend({ port: Number(process.argv[2] ?? 54321), certificate })
backend.accounts.onSignIn = (link) =>
  console.log(`\nTo finish the sign-in where the browser can't:\n  npm start -- "${link}"`)
console.log(`Cloud stand-in on ${backend.url}. Start the program with it:
  SUPABASE_URL=${backend.url} SUPABASE_ANON_KEY=key NODE_EXTRA_CA_CERTS=${certificateFile} npm start`)
