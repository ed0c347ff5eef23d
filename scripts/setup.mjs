import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** What `npm start` and `npm test` need before they can begin. Runs on any Node from 20, without packages. */
export const root = join(import.meta.dirname, '..')

const isWindows = process.platform === 'win32'

const isCommand = (name) => (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)))
const output = (program, ...values) => {
  const { stdout, status } = spawnSync(program, values, { encoding: 'utf8' })
  return status === 0 ? stdout : undefined
}
const isLibrary = (name) => {
  const known = output('/sbin/ldconfig', '-p')
  return known === undefined || known.includes(name)
}

/** Debian's packages, each with what shows that it is there: a command, a library, a file or an answer. */
const FOR_PROGRAM = {
  'libgtk-3-0': 'libgtk-3.so.0',
  libnss3: 'libnss3.so',
  libgbm1: 'libgbm.so.1',
  libxt6: 'libXt.so.6',
  libxtst6: 'libXtst.so.6',
  libxrandr2: 'libXrandr.so.2',
  xclip: 'xclip',
  'at-spi2-core': '/usr/share/dbus-1/services/org.a11y.Bus.service',
  'espeak-ng': 'espeak-ng',
  sox: 'sox',
  'alsa-utils': 'aplay',
  'pulseaudio-utils': 'pactl',
  'tesseract-ocr': 'tesseract',
  'tesseract-ocr-kor': () => output('tesseract', '--list-langs')?.includes('kor'),
}
/** For a Whisper as fast as this machine allows; without them, a far slower build is used. */
const FOR_BUILDING = { cmake: 'cmake', 'ninja-build': 'ninja', 'g++': 'g++' }
const FOR_BUILDING_FOR_WINDOWS = { 'g++-mingw-w64-x86-64-posix': 'x86_64-w64-mingw32-g++-posix' }
const FOR_TESTS = {
  'chromium chromium-sandbox': () =>
    process.env.CHROMIUM_PATH || ['chromium', 'chromium-browser', 'google-chrome'].some(isCommand),
  ffmpeg: 'ffmpeg',
  xvfb: 'Xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  'x11-utils': 'xwininfo',
  'dbus-daemon': 'dbus-daemon',
  'gnome-keyring': 'gnome-keyring-daemon',
  'firefox-esr': 'firefox-esr',
  featherpad: 'featherpad',
  mousepad: 'mousepad',
  xterm: 'xterm',
  'libreoffice-writer': '/usr/lib/libreoffice/program/swriter',
  'libreoffice-calc': '/usr/lib/libreoffice/program/scalc',
  'libreoffice-gtk3': '/usr/lib/libreoffice/program/libvclplug_gtk3lo.so',
  'ibus-hangul ibus-gtk3': '/usr/share/ibus/component/hangul.xml',
  'fcitx5 fcitx5-hangul fcitx5-frontend-gtk3': '/usr/share/fcitx5/addon/hangul.conf',
  'poppler-utils': 'pdftotext',
  openssl: 'openssl',
  imagemagick: 'import',
  'fonts-noto-cjk': () => output('fc-list', ':lang=ko')?.trim(),
}
const FOR_WINE = {
  wine: 'wine',
  wine64: 'wineserver',
  ...FOR_BUILDING_FOR_WINDOWS,
  // Its Electron comes in a Python package, and there in an archive of an archive.
  'python3-pip': () => output('python3', '-m', 'pip', '--version'),
  'p7zip-full': '7z',
  'fonts-dejavu-core': () => output('fc-list', 'DejaVu Sans')?.trim(),
}

function isThere(sign) {
  if (typeof sign === 'function') return Boolean(sign())
  if (sign.startsWith('/')) return existsSync(sign)
  return sign.includes('.so') ? isLibrary(sign) : isCommand(sign)
}

const missingOf = (packages) =>
  Object.entries(packages).flatMap(([names, sign]) => (isThere(sign) ? [] : names.split(' ')))

/** Installs what is missing where that needs no question, and answers what still is. */
function install(packages) {
  const missing = missingOf(packages)
  if (missing.length === 0 || process.getuid() !== 0 || !isCommand('apt-get')) return missing
  console.error(`Installing system packages: ${missing.join(' ')}`)
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const apt = (...values) => run('apt-get', ['-qq', ...values], { env: environment })
  // An old list still knows most packages, so that a failed update alone is no reason to stop.
  apt('update')
  apt('install', '-y', '--no-install-recommends', ...missing)
  return missingOf(packages)
}

/** Sees to the system's packages, or says which are missing. */
export function prepareSystem(purpose) {
  if (process.platform !== 'linux') return
  const missing = install(
    {
      start: { ...FOR_PROGRAM, ...FOR_BUILDING },
      build: FOR_BUILDING,
      'build for Windows': { ...FOR_BUILDING, ...FOR_BUILDING_FOR_WINDOWS },
      test: { ...FOR_PROGRAM, ...FOR_BUILDING, ...FOR_TESTS },
    }[purpose],
  )
  if (missing.length === 0) return
  console.error(`These system packages are missing: ${missing.join(' ')}`)
  console.error(`On Debian or Ubuntu: sudo apt-get install ${missing.join(' ')}`)
  // Without the others the program starts, and says itself what it can't do.
  if (purpose !== 'start') process.exit(1)
}

const canHaveWine = process.platform === 'linux' && process.arch === 'x64'

/** Whether the program can be run as a Windows program here. */
export const hasWine = () => canHaveWine && missingOf(FOR_WINE).length === 0

/** Installs what that takes, or says what is missing. */
export function prepareWine() {
  if (!canHaveWine) return false
  const missing = install(FOR_WINE)
  if (missing.length > 0) {
    console.error(`Not tried as a Windows program, which takes these system packages: ${missing.join(' ')}`)
  }
  return missing.length === 0
}

function readLock(path) {
  try {
    return JSON.parse(readFileSync(join(root, path), 'utf8')).packages
  } catch {
    return undefined
  }
}

/** Whether node_modules holds what package-lock.json asks for. Optional packages may be another system's. */
function areDependenciesCurrent() {
  const installed = readLock('node_modules/.package-lock.json')
  const wanted = readLock('package-lock.json')
  if (!installed || !wanted) return false
  return Object.entries(wanted).every(
    ([path, { version, optional, devOptional, peer }]) =>
      path === '' || optional || devOptional || peer || installed[path]?.version === version,
  )
}

export function prepareDependencies() {
  if (!areDependenciesCurrent()) {
    console.log('Installing dependencies …')
    // After a Ctrl+C npm goes on for up to a minute, in which another start would fail: the shell must wait for it.
    const wait = () => {}
    process.on('SIGINT', wait)
    // All native parts come ready inside their packages, so that no compiler and no script is needed.
    if (npm('ci', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error') !== 0) process.exit(1)
    process.off('SIGINT', wait)
  }
  if (existsSync(ownNode)) return
  // The one exception fetches the Node for this system.
  run(installingNode(), ['installArchSpecificPackage.js'], { cwd: join(root, 'node_modules/node'), stdio: 'ignore' })
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  if (existsSync(ownNode) || major > 22 || (major === 22 && minor >= 18)) return
  console.error('The npm package "node" has no build for this system. Install Node 24 and try again.')
  process.exit(1)
}

/** The Node that npm runs on: scripts may run on the project's own, which an installation removes. */
const installingNode = () => {
  const program = process.env.npm_node_execpath ?? process.execPath
  return existsSync(program) ? program : 'node'
}

export function npm(...values) {
  const program = process.env.npm_execpath
  if (program) return run(installingNode(), [program, ...values])
  return run(isWindows ? 'npm.cmd' : 'npm', values, { shell: isWindows })
}

const ownNode = join(root, 'node_modules/node/bin', isWindows ? 'node.exe' : 'node')

/** The Node that the program is written for comes with the dependencies. */
export const node = () => (existsSync(ownNode) ? ownNode : process.execPath)

function run(program, values, options = {}) {
  return spawnSync(program, values, { cwd: root, stdio: 'inherit', ...options }).status
}

/** Goes on as another script on that Node, and ends as it ends. */
export function continueWith(script, values) {
  endWith(spawn(node(), [join(root, 'scripts', script), ...values], { stdio: 'inherit' }))
}

/** The terminal tells the whole group by itself; other senders know only this process. */
export function endWith(child) {
  for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
  process.on('SIGINT', () => {})
  child.on('error', (failure) => {
    console.error(failure.message)
    process.exit(1)
  })
  child.on('exit', (code, signal) => process.exit(code ?? (signal === 'SIGINT' ? 130 : 1)))
}
