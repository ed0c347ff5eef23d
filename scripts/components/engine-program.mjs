import { execFileSync } from 'node:child_process'
import { chmodSync, copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../setup.mjs'

/** Where Node looks for a script inside itself. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2'

/** Makes a program out of a system's Node and the one script that it runs. */
export function makeProgram({ platform, node, script, program }) {
  const run = (command, ...values) => execFileSync(command, values, { stdio: ['ignore', 'ignore', 'pipe'] })
  copyFileSync(node, program)
  chmodSync(program, 0o755)
  if (platform === 'linux') run('strip', program)
  // What is changed below makes the signature wrong, which systems trust less than none.
  if (platform === 'win32') removeWindowsSignature(program)
  if (platform === 'darwin') run('codesign', '--remove-signature', program)

  const folder = mkdtempSync(join(tmpdir(), 'vyra-program-'))
  try {
    const [settings, packed] = [join(folder, 'settings.json'), join(folder, 'packed')]
    writeFileSync(settings, JSON.stringify({ main: script, output: packed, disableExperimentalSEAWarning: true }))
    run(process.execPath, '--experimental-sea-config', settings)
    const injector = join(root, 'node_modules/postject/dist/cli.js')
    const options = ['--sentinel-fuse', FUSE, ...(platform === 'darwin' ? ['--macho-segment-name', 'NODE_SEA'] : [])]
    run(process.execPath, injector, program, 'NODE_SEA_BLOB', packed, ...options)
  } finally {
    rmSync(folder, { recursive: true })
  }
  if (platform === 'darwin') run('codesign', '--sign', '-', program)
}

/** It is the last thing in the file, and the header of a 64-bit program says where it begins. */
function removeWindowsSignature(program) {
  const bytes = readFileSync(program)
  const entry = bytes.readUInt32LE(0x3c) + 24 + 112 + 4 * 8
  const start = bytes.readUInt32LE(entry)
  if (start === 0) return
  bytes.fill(0, entry, entry + 8)
  writeFileSync(program, bytes.subarray(0, start))
}
