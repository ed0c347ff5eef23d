import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { root } from '../setup.mjs'

/** For packages that name their licence and don't bring its text. */
const TEXTS = { MIT: 'mit.txt', ISC: 'isc.txt', 'Apache-2.0': 'apache-2.0.txt' }

const LICENCE = /(^|[\\/])((un)?licen[cs]e|copying|notice)[^\\/]*$|[\\/]licen[cs]es[\\/][^\\/]+$/i

/** Writes the licences of the packages in these folders into one file. It fails when a package has none. */
export function writeLicences(folders, file) {
  const entries = folders.map((folder) => {
    const description = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
    return `${description.name} ${description.version}\n\n${licenceOf(folder, description).trim()}\n`
  })
  writeFileSync(file, [...new Set(entries)].sort().join(`\n${'='.repeat(80)}\n\n`))
}

function licenceOf(folder, { name, license, author, homepage }) {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = entries.map((entry) => join(relative(folder, entry.parentPath), entry.name))
  const files = paths.filter((path) => LICENCE.test(path) && !path.startsWith('node_modules'))
  // The package's own has the shortest path, others lie beside what it has taken over.
  files.sort((one, other) => one.length - other.length)
  if (files.length > 0) return files.map((file) => readFileSync(join(folder, file), 'utf8')).join('\n')
  if (!TEXTS[license]) throw new Error(`${name} can't be passed on: it has no licence beside it`)
  const holder = (author?.name ?? author ?? `the authors of ${homepage ?? name}`).replace(/ *[<(].*/, '')
  return `Copyright (c) ${holder}\n\n${readFileSync(join(root, 'build/licences', TEXTS[license]), 'utf8')}`
}
