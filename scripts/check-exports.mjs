// Fails when a file exports what no other one names: that only hides what is used, and what nobody uses any more.
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const root = join(import.meta.dirname, '..')
const FOLDERS = 'src,speech-engine,desktop-stand-in,outside,e2e,bench,scripts,sidecar'
const EXPORT =
  /^export (?:declare )?(?:async )?(?:abstract )?(?:const|let|function\*?|class|interface|type|enum) ([\w$]+)/gm

const files = globSync([`{${FOLDERS}}/**/*.{ts,tsx,mjs,cjs}`, '*.{ts,mjs}'], { cwd: root })
const texts = new Map(files.map((file) => [file, readFileSync(join(root, file), 'utf8')]))
const users = new Map()
for (const [file, text] of texts) {
  for (const [word] of text.matchAll(/[\w$]+/g)) users.set(word, (users.get(word) ?? new Set()).add(file))
}

const takenWhole = new Set()
for (const [file, text] of texts) {
  for (const [, path] of text.matchAll(/^import \* as [\w$]+ from '(\..+)'/gm))
    takenWhole.add(join(dirname(file), path))
}

const alone = [...texts].flatMap(([file, text]) =>
  takenWhole.has(file)
    ? []
    : [...text.matchAll(EXPORT)].map(([, name]) => ({ file, name })).filter(({ name }) => users.get(name).size === 1),
)
for (const { file, name } of alone) console.log(`${file}: ${name} is used nowhere else`)
process.exit(alone.length > 0 ? 1 : 0)
