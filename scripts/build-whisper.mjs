import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { copyFileSync, existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { availableParallelism, constants, devNull, getPriority, setPriority } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { prepareSystem, root } from './setup.mjs'

/**
 * Builds the program that runs Whisper into dist/whisper: `node scripts/build-whisper.mjs` for Linux,
 * `node scripts/build-whisper.mjs win32-x64` for Windows. Both are built on Linux.
 */
const source = join(root, 'node_modules/nodejs-whisper/cpp/whisper.cpp')
const worker = join(root, 'speech-engine/whisper/worker')

const SYSTEMS = {
  // Whisper's own threads never sleep while they wait for each other: beside busy programs that takes 20 times as long.
  // OpenMP's do, but MinGW's are slow to wake.
  'linux-x64': ['-DGGML_OPENMP=ON'],
  'win32-x64': ['-DGGML_OPENMP=OFF', `-DCMAKE_TOOLCHAIN_FILE=${worker}/windows.cmake`],
}

/**
 * What a processor must know; the best that the machine can run is chosen when Whisper starts. The first is what
 * nearly all know: somebody may be waiting for it.
 */
const PROCESSORS = {
  avx2: ['SSE42', 'AVX', 'F16C', 'FMA', 'BMI2', 'AVX2'],
  avx512: ['SSE42', 'AVX', 'F16C', 'FMA', 'BMI2', 'AVX2', 'AVX512'],
  sse42: ['SSE42'],
}
const ABILITIES = PROCESSORS.avx512

const LOOK_EVERY_MS = 200

/**
 * For whoever is about to speak: the ready build of npm takes half a minute for a sentence. Answers when the first of
 * ours can be used, or there will be none. The others are made behind it, and give way to everything else.
 */
export async function prepareWhisper() {
  if (`${process.platform}-${process.arch}` !== 'linux-x64' || isCurrent('linux-x64')) return
  const child = spawn(process.execPath, [import.meta.filename], { detached: true, stdio: 'ignore' })
  const isRunning = () => child.exitCode === null && child.signalCode === null
  if (!isUsable('linux-x64')) console.error('Preparing speech recognition …')
  // The build may be that of an earlier start, for whose end the child waits.
  while (isRunning() && !isUsable('linux-x64')) await pause(LOOK_EVERY_MS)
  if (isRunning()) setPriority(child.pid, constants.priority.PRIORITY_LOW)
  else if (!isUsable('linux-x64')) {
    console.error('That failed: each dictated sentence takes half a minute. This says why:')
    console.error('  node_modules/node/bin/node scripts/build-whisper.mjs')
  }
  child.unref()
}

const folderOf = (system) => join(root, 'dist/whisper', system)
const stampIn = (folder) => join(folder, 'sources.sha256')
const readStamp = (folder) => (existsSync(stampIn(folder)) ? readFileSync(stampIn(folder), 'utf8') : '')

/** Whether there is a build, and it is of today's sources. */
export const isCurrent = (system) => readStamp(folderOf(system)) === fingerprintOfSources()
/** Whether there is at least the first part of it. */
const isUsable = (system) => readStamp(folderOf(system)).startsWith(fingerprintOfSources())

/** Does nothing when the last build is still right. */
export async function buildWhisper(system) {
  if (isCurrent(system)) return
  const folder = folderOf(system)
  const release = await reserve(`${folder} build`)
  try {
    if (isCurrent(system)) return
    // An older one doesn't understand today's engine; until this is done, the ready build of npm is used.
    if (!isUsable(system)) rmSync(folder, { recursive: true, force: true })
    const fingerprint = fingerprintOfSources()
    const fresh = `${folder}.new`
    rmSync(fresh, { recursive: true, force: true })
    mkdirSync(fresh, { recursive: true })
    for (const processor of Object.keys(PROCESSORS)) {
      await buildInto(fresh, system, processor)
      if (!existsSync(folder)) {
        writeFileSync(stampIn(fresh), `${fingerprint} in part`)
        renameSync(fresh, folder)
      } else for (const file of globSync(join(fresh, '*'))) renameSync(file, join(folder, basename(file)))
      mkdirSync(fresh, { recursive: true })
    }
    rmSync(fresh, { recursive: true })
    writeFileSync(stampIn(folder), fingerprint)
  } finally {
    release()
  }
}

async function buildInto(folder, system, processor) {
  const build = join(root, 'dist/whisper', `build-${system}`)
  const known = PROCESSORS[processor]
  const abilities = ABILITIES.map((ability) => `-DGGML_${ability}=${known.includes(ability) ? 'ON' : 'OFF'}`)
  const settings = [`-DWHISPER_SOURCE=${source}`, `-DPROJECT_ROOT=${root}`, ...SYSTEMS[system], ...abilities]
  // One after the other in the same folder: only what depends on the processor is built again.
  const prepare = () => run('cmake', ['-G', 'Ninja', '-S', worker, '-B', build, ...settings])
  await prepare().catch(() => {
    // What an earlier build left is of no use once the project was moved.
    rmSync(build, { recursive: true, force: true })
    return prepare()
  })
  // In the background somebody is working.
  const jobs = String(Math.ceil(availableParallelism() / (getPriority() > 0 ? 2 : 1)))
  await run('cmake', ['--build', build, '--target', 'whisper-worker', '--parallel', jobs])
  for (const file of globSync(join(build, 'bin/*'))) {
    copyFileSync(file, join(folder, basename(file).replace(/ggml-cpu(?=\.)/, `ggml-cpu-${processor}`)))
  }
  if (system === 'linux-x64') {
    const openMp = (await run('g++', ['-print-file-name=libgomp.so.1'])).trim()
    copyFileSync(openMp, join(folder, 'libgomp.so.1'))
  }
}

async function run(program, values) {
  // Whisper would take the state of our own repository for its own.
  const env = { ...process.env, GIT_DIR: devNull }
  const child = spawn(program, values, { env, stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  const [code] = await once(child, 'close')
  if (code !== 0) throw new Error(`${output}\n${program} ended with ${code}`)
  return output
}

function fingerprintOfSources() {
  const hash = createHash('sha256').update(readFileSync(join(source, '../../package.json')))
  const sources = [...globSync(join(worker, '*')), import.meta.filename]
  for (const path of sources.sort()) hash.update(basename(path)).update(readFileSync(path))
  return hash.digest('hex')
}

/** One build at a time; the name is free again when its holder ends, however it ends. Only Linux has such names. */
export async function reserve(name) {
  if (process.platform !== 'linux') return () => {}
  const address = `\0${createHash('sha256').update(name).digest('hex')}`
  for (;;) {
    const waiting = new Set()
    const server = createServer((other) => waiting.add(other.on('error', () => {}))).listen(address)
    try {
      await once(server, 'listening')
      return () => {
        server.close()
        for (const other of waiting) other.destroy()
      }
    } catch {
      // It closes too when the holder has just ended.
      const holder = connect(address).on('error', () => {})
      await new Promise((resolve) => holder.resume().on('close', resolve))
    }
  }
}

if (import.meta.main) {
  const system = process.argv[2] ?? 'linux-x64'
  // Without a compiler too, then.
  if (isCurrent(system)) process.exit()
  prepareSystem(system === 'win32-x64' ? 'build for Windows' : 'build')
  await buildWhisper(system).catch((failure) => {
    console.error(failure.message)
    process.exit(1)
  })
}
