import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describePackage, findMissing, nodePackage } from './components/packages.mjs'
import { root } from './setup.mjs'

/**
 * Fails when something that the program is made of doesn't exist for a system that has an installer: whoever changes
 * a version packs for one at most. (Nobody makes the libraries for keys for ARM on Linux and Windows.)
 */
const SYSTEMS = ['darwin-arm64', 'darwin-x64', 'linux-x64', 'win32-x64']

const { dependencies } = describePackage(root)
const { version } = describePackage(join(root, 'node_modules/node'))

const lacks = SYSTEMS.flatMap((system) => {
  const missing = findMissing(Object.keys(dependencies), system)
  if (!isNodeThere(system)) missing.push(`${nodePackage(system)}@${version}`)
  return missing.map((name) => `There is no ${name} for ${system}`)
})
if (lacks.length > 0) {
  console.error(lacks.join('\n'))
  process.exit(1)
}

/** Each system's Node is a package of its own, which the lock doesn't know. What was there once is there. */
function isNodeThere(system) {
  const known = join(root, 'node_modules/.cache/known', `${nodePackage(system)}@${version}`)
  if (existsSync(known)) return true
  const { status, stderr } = spawnSync('npm', ['view', `${nodePackage(system)}@${version}`, 'version'], {
    encoding: 'utf8',
    shell: process.platform === 'win32',
  })
  if (status !== 0) return !stderr.includes('E404')
  mkdirSync(join(known, '..'), { recursive: true })
  writeFileSync(known, '')
  return true
}
