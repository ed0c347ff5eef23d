import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create } from 'tar'
import { RUNTIME_MIN_VERSION } from '../../src/main/runtime/runtime-index.ts'
import { RUNTIME_COMPONENTS } from '../../src/shared/speech/types.ts'
import { RUNTIME_INDEX_FILENAME } from '../../src/shared/updates/update-feed.ts'
import { root } from '../setup.mjs'

/** What a broken connection costs at most. */
const PART_BYTES = 32 * 1024 * 1024

const sha256 = (bytes) => createHash('sha256').update(bytes).digest('hex')

/** Writes the folder that a publisher uploads to `address`, for programs that have lost their components. */
export async function writeRuntimeFeed(system, address) {
  const components = join(root, 'dist/components', system)
  const folder = join(components, 'runtime-latest')
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const present = RUNTIME_COMPONENTS.filter((component) => existsSync(join(components, component)))
  const entries = present.map(async (component) => [
    component,
    writeParts(component, await pack(join(components, component)), address, folder),
  ])
  const [platform, arch] = system.split('-')
  const index = {
    // What this program's own sources make is what it needs.
    version: RUNTIME_MIN_VERSION.sidecar,
    platform,
    arch,
    components: Object.fromEntries(await Promise.all(entries)),
  }
  writeFileSync(join(folder, RUNTIME_INDEX_FILENAME), `${JSON.stringify(index, null, 2)}\n`)
}

async function pack(folder) {
  // More work makes it hardly smaller: most of it is a speech model.
  const stream = create({ cwd: folder, gzip: { level: 1 }, portable: true, noMtime: true }, ['.'])
  return Buffer.concat(await stream.collect())
}

function writeParts(component, archive, address, folder) {
  const digest = sha256(archive)
  // Named by its content, so that an upload never changes what somebody is downloading.
  const name = `${component}-${digest.slice(0, 12)}.tar.gz`
  const parts = []
  for (let start = 0; start < archive.length; start += PART_BYTES) {
    const bytes = archive.subarray(start, start + PART_BYTES)
    const part = `${name}.${parts.length + 1}`
    writeFileSync(join(folder, part), bytes)
    parts.push({ name: part, size: bytes.length, sha256: sha256(bytes), url: `${address}/${part}` })
  }
  return { archive: name, sha256: digest, totalSize: archive.length, parts }
}
