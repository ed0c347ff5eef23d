import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const isWindows = process.platform === 'win32'
const program = (name: string) => (isWindows ? `${name}.exe` : name)

let folder: string
const place = (...segments: string[]) => {
  const path = join(folder, ...segments)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
  return path
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'paths-'))
  vi.resetModules()
})
afterEach(() => {
  vi.doUnmock('electron')
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

async function load(isPackaged: boolean) {
  const getAppPath = () => join(folder, 'dist', 'main')
  vi.doMock('electron', () => ({ app: { isPackaged, getAppPath, getPath: () => join(folder, 'data') } }))
  Object.assign(process, { resourcesPath: join(folder, 'installed') })
  return import('./paths.ts')
}

test('a development run finds its root, the engine’s script and a recorder', async () => {
  const script = place('sidecar', 'main.py')
  const sox = place('resources', 'sox', program('sox'))
  const paths = await load(false)
  expect(paths.getAppRoot()).toBe(folder)
  expect(paths.getSoxPath()).toBe(sox)
  expect(paths.getFfmpegPath()).toBe('ffmpeg')
  const ffmpeg = place('node_modules', '@ffmpeg-installer', `${process.platform}-${process.arch}`, program('ffmpeg'))
  expect(paths.getFfmpegPath()).toBe(ffmpeg)
  expect(paths.getSidecarCommand()).toEqual({
    command: isWindows ? 'pythonw' : 'python3',
    args: [script],
    source: 'python',
  })
  const engine = place('speech-engine', 'development.ts')
  vi.stubEnv('npm_node_execpath', '/programs/node')
  expect(paths.getSidecarCommand()).toEqual({ command: '/programs/node', args: [engine], source: 'venv' })
  const node = place('node_modules', 'node', 'bin', program('node'))
  expect(paths.getSidecarCommand()).toEqual({ command: node, args: [engine], source: 'venv' })
  const command = place('sidecar', '.venv', ...(isWindows ? ['Scripts', 'pythonw.exe'] : ['bin', 'python3']))
  expect(paths.getSidecarCommand()).toEqual({ command, args: [script], source: 'venv' })
  rmSync(script)
  expect(paths.getSidecarCommand).toThrow(
    expect.objectContaining({ code: 130, message: expect.stringContaining(script) }),
  )
})

test('an installed program never counts a downloaded engine as its own, but uses a downloaded ffmpeg', async () => {
  place('data', 'runtime', 'sidecar', program('sidecar'))
  const ffmpeg = place('data', 'runtime', 'ffmpeg', program('ffmpeg'))
  const paths = await load(true)
  expect(paths.getSidecarCommand).toThrow(expect.objectContaining({ code: 100 }))
  expect(paths.getFfmpegPath()).toBe(ffmpeg)
  expect(paths.getFfmpegPath()).not.toBe(place('installed', 'ffmpeg', program('ffmpeg')))
  expect(paths.getFfmpegPath()).toBe(join(folder, 'installed', 'ffmpeg', program('ffmpeg')))
  expect(paths.getSoxPath()).toBe('sox')
  place('installed', 'sox', program('sox'))
  expect(paths.getSoxPath()).toBe('sox')
  expect([paths.getAppIconPath(), paths.getBundledOllamaPath()]).toEqual([undefined, undefined])
})
