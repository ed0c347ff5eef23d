import { execFile } from 'node:child_process'
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { keep, keyOf, preparePackages } from './packages.mjs'
import { cache } from './places.ts'

const run = promisify(execFile)
const project = join(import.meta.dirname, '../..')
const source = join(project, 'node_modules/better-sqlite3')

/** How each system's compiler is called, and what it takes to make a library for the program that loads it. */
const COMPILERS = {
  'linux-x64': {
    prefix: '',
    compile: ['-fPIC', '-fvisibility=hidden'],
    // Electron has an SQLite of its own, which must not answer in the place of this one.
    link: async () => ['-Wl,-Bsymbolic', '-Wl,--exclude-libs,ALL'],
  },
  'win32-x64': {
    prefix: 'x86_64-w64-mingw32-',
    compile: [],
    // Windows wants to know from which program its functions come.
    async link(folder) {
      const packages = await preparePackages()
      const lists = ['js_native_api', 'node_api'].map((name) => {
        const list = join(folder, `lib${name}.a`)
        const names = join(packages, `node_modules/node-api-headers/def/${name}.def`)
        return run('x86_64-w64-mingw32-dlltool', ['-D', 'electron.exe', '-d', names, '-l', list]).then(() => list)
      })
      return ['-static', ...(await Promise.all(lists))]
    },
  },
}

/** Lasting references to strings came with Node-API 10: here each lies in an array, which can always be referred to. */
const STRING_REFERENCE = `#include <memory>
class StringReference {
public:
  StringReference() {}
  explicit StringReference(Napi::String text) {
    Napi::Array place = Napi::Array::New(text.Env(), 1);
    place.Set(0u, text);
    kept = std::make_shared<Napi::ObjectReference>(Napi::Persistent(place.As<Napi::Object>()));
  }
  Napi::String Value() const { return kept->Value().Get(0u).As<Napi::String>(); }
private:
  std::shared_ptr<Napi::ObjectReference> kept;
};`
const USING_REFERENCES = ['constants', 'bind-map', 'helpers']

/** Builds the database's own sources for an Electron from 22 on, as their ready parts want Node-API 10. Answers the file. */
export function prepareSqlite(system = 'linux-x64') {
  const { version } = JSON.parse(readFileSync(join(source, 'package.json'), 'utf8'))
  const key = keyOf(version, readFileSync(import.meta.filename))
  return keep(join(cache, `sqlite-${system}-${key}.node`), (file) => build(file, COMPILERS[system]))
}

async function build(file, { prefix, compile, link }) {
  const headers = join(await preparePackages(), 'node_modules/node-api-headers/include')
  const folder = `${file}.sources`
  rmSync(folder, { recursive: true, force: true })
  cpSync(join(source, 'src'), folder, { recursive: true })
  const change = (name, edit) => {
    const path = join(folder, `${name}.cpp`)
    writeFileSync(path, edit(readFileSync(path, 'utf8')))
  }
  change('better_sqlite3', (text) => text.replace('#include <napi.h>', `$&\n${STRING_REFERENCE}`))
  for (const name of USING_REFERENCES) {
    change(`util/${name}`, (text) =>
      text.replaceAll(/Napi::Reference<Napi::String>|Napi::Persistent(?=\()/g, 'StringReference'),
    )
  }

  const settings = readFileSync(join(source, 'deps/defines.gypi'), 'utf8')
  const defines = [...settings.matchAll(/^ {4}'([A-Z0-9_=-]+)',$/gm)].map(([, name]) => `-D${name}`)
  const common = ['-O2', '-w', '-DNDEBUG', ...defines, `-I${join(source, 'deps/sqlite3')}`, ...compile]
  const database = join(folder, 'sqlite3.o')
  const binding = join(folder, 'binding.o')
  await Promise.all([
    run(`${prefix}gcc`, [...common, '-c', join(source, 'deps/sqlite3/sqlite3.c'), '-o', database]),
    run(`${prefix}g++`, [
      ...common,
      ...['-std=c++20', '-DNAPI_VERSION=8', '-DNAPI_DISABLE_CPP_EXCEPTIONS'],
      '-DNODE_API_SWALLOW_UNTHROWABLE_EXCEPTIONS',
      ...[headers, addonApi()].map((path) => `-I${path}`),
      ...['-c', join(folder, 'better_sqlite3.cpp'), '-o', binding],
    ]),
  ])
  await run(`${prefix}g++`, ['-shared', binding, database, ...(await link(folder)), '-o', file])
  rmSync(folder, { recursive: true })
}

const addonApi = () =>
  [join(source, 'node_modules/node-addon-api'), join(project, 'node_modules/node-addon-api')].find((path) =>
    existsSync(path),
  )
