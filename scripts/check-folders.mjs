// Fails when folders import each other, directly or round a ring: none of them could be changed or tested alone. Those
// of `main` also keep the order that src/README.md gives them.
import { globSync, readFileSync } from 'node:fs'
import { join, posix } from 'node:path'

const root = join(import.meta.dirname, '..')
const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*['"](\.[^'"]+)['"]/g

let isFree = true
for (const realm of ['src/main', 'src/pages', 'src/shared']) {
  const imports = importsBetweenFolders(realm)
  for (const ring of findRings(imports)) {
    isFree = false
    const links = ring.map((from, place) => {
      const to = ring[(place + 1) % ring.length]
      return { name: `${from} → ${to}`, files: [...imports.get(from).get(to)] }
    })
    const thinnest = links.toSorted((one, other) => one.files.length - other.files.length)[0]
    console.log(`${realm}: ${[...ring, ring[0]].join(' → ')}`)
    console.log(`  closed by ${thinnest.name} in ${thinnest.files.join(', ')}`)
  }
}
const order = readOrder()
for (const [from, targets] of importsBetweenFolders('src/main')) {
  if (!order.has(from)) {
    isFree = false
    console.log(`src/main/${from} has no place in the list of src/README.md`)
  }
  for (const [to, files] of targets) {
    if (order.get(to) >= order.get(from)) continue
    isFree = false
    console.log(`src/main: ${from} → ${to} runs up the list of src/README.md, in ${[...files].join(', ')}`)
  }
}
if (!isFree) console.log('Move what both need to the lower folder, or let start-up (src/main/app) hand it in.')
process.exit(isFree ? 0 : 1)

/** The place of each folder in the numbered list. */
function readOrder() {
  const lines = readFileSync(join(root, 'src/README.md'), 'utf8').matchAll(/^(\d+)\. ([^:]+):/gm)
  return new Map([...lines].flatMap(([, place, names]) => names.match(/[\w-]+/g).map((name) => [name, Number(place)])))
}

/** For each folder the folders that it imports, with the files that do. Tests may look where they need to. */
function importsBetweenFolders(realm) {
  const imports = new Map()
  for (const path of globSync('*/**/*.{ts,tsx}', { cwd: join(root, realm) })) {
    const file = path.replaceAll('\\', '/')
    if (/\.test\.tsx?$/.test(file)) continue
    const from = file.split('/')[0]
    const targets = imports.get(from) ?? new Map()
    imports.set(from, targets)
    for (const [, target] of readFileSync(join(root, realm, path), 'utf8').matchAll(IMPORT)) {
      const [to, ...inner] = posix.join(posix.dirname(file), target).split('/')
      if (to === '..' || to === from || inner.length === 0) continue
      targets.set(to, (targets.get(to) ?? new Set()).add(file))
    }
  }
  return imports
}

/** The shortest ring through one folder of each knot. */
function findRings(imports) {
  const rings = []
  const told = new Set()
  for (const folder of [...imports.keys()].sort()) {
    if (told.has(folder)) continue
    const { ring, reached } = searchFrom(folder, imports)
    if (!ring) continue
    rings.push(ring)
    for (const other of reached) if (searchFrom(other, imports).reached.has(folder)) told.add(other)
  }
  return rings
}

function searchFrom(start, imports) {
  const ways = [[start]]
  const reached = new Set()
  let ring
  for (const way of ways) {
    for (const next of imports.get(way.at(-1))?.keys() ?? []) {
      if (next === start) ring ??= way
      if (reached.has(next)) continue
      reached.add(next)
      ways.push([...way, next])
    }
  }
  return { ring, reached }
}
