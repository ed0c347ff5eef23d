import { execFileSync } from 'node:child_process'
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'

const CACHE = join(import.meta.dirname, '../../node_modules/.cache/texts')
const PICTURES = ['*.png', '*.jpg', '*.svg', '*.pdf*']

/** The lines of a package's pages, each once. The package is only unpacked, and kept for the next time. */
export function readPackage(name: string, pages: string): string[] {
  const folder = join(CACHE, name)
  if (!existsSync(folder)) unpack(name, folder)
  const text = globSync(join(folder, pages)).sort().map(readPage).join('\n')
  return [...new Set(text.split('\n').map((line) => line.trim().replace(/\s+/g, ' ')))].filter(Boolean)
}

function unpack(name: string, folder: string): void {
  mkdirSync(CACHE, { recursive: true })
  const unfinished = mkdtempSync(join(CACHE, 'new-'))
  try {
    execFileSync('apt-get', ['-qq', '-o', 'APT::Sandbox::User=root', 'download', name], { cwd: unfinished })
    const [archive = ''] = globSync('*.deb', { cwd: unfinished })
    const contents = execFileSync('dpkg-deb', ['--fsys-tarfile', archive], { cwd: unfinished, maxBuffer: 2 ** 30 })
    const without = PICTURES.map((pattern) => `--exclude=${pattern}`)
    execFileSync('tar', ['x', ...without], { cwd: unfinished, input: contents })
    rmSync(join(unfinished, archive))
    renameSync(unfinished, folder)
  } catch (thrown) {
    rmSync(unfinished, { recursive: true })
    throw new Error(`Debian's package ${name} can't be downloaded here, and these figures need its texts`, {
      cause: thrown,
    })
  }
}

function readPage(file: string): string {
  const signs: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', nbsp: ' ' }
  return readFileSync(file, 'utf8')
    .replace(/<!--[\s\S]*?-->|<(head|info|pre|script)\b[\s\S]*?<\/\1>/g, '')
    .replace(/\s+/g, ' ')
    .replace(/<\/(?:p|li|t[dh]|d[td]|h\d|div|title|item)>/g, '\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&#(\d+);/g, (_, code) => String.fromCodePoint(Number(code)))
    .replace(/&(\w+);/g, (entity, name) => signs[name] ?? entity)
}
