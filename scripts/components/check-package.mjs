import { existsSync, readdirSync, statSync } from 'node:fs'
import { join, relative } from 'node:path'
import { root } from '../setup.mjs'
import { systemsOf } from './native-format.mjs'

/** Fails unless a packed program's resources hold each native part that was made for it, for its own system. */
export function checkPackage(resources, system) {
  const components = join(root, 'dist/components', system)
  const packages = join(root, 'dist/modules', system, 'packages')
  const [app] = ['app.asar.unpacked', 'app'].map((name) => join(resources, name)).filter(existsSync)
  const wanted = [
    join(resources, 'sidecar', system.startsWith('win32') ? 'sidecar.exe' : 'sidecar'),
    ...findPrograms(components).map((file) => join(resources, relative(components, file))),
    ...findPrograms(packages).map((file) => join(app ?? resources, 'node_modules', relative(packages, file))),
  ]
  const wrong = wanted.filter((file) => !existsSync(file) || !systemsOf(file)?.includes(system))
  const others = findPrograms(resources).filter((file) => !systemsOf(file).includes(system))
  if (wrong.length > 0) throw new Error(`The package for ${system} lacks:\n${wrong.join('\n')}`)
  if (others.length > 0) throw new Error(`The package for ${system} holds other systems':\n${others.join('\n')}`)
}

function findPrograms(folder) {
  const files = readdirSync(folder, { recursive: true }).map((name) => join(folder, name))
  return files.filter((file) => statSync(file).isFile() && systemsOf(file))
}
