import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** What `npm start` and `npm test` need before they can begin. Runs on any Node from 20, without packages. */
export const root = join(import.meta.dirname, '..')

const isWindows = process.platform === 'win32'

const command = (...names) => {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.some((name) => folders.some((folder) => existsSync(join(folder, name))))
}
const output = (program, ...values) => {
  const { stdout, status } = spawnSync(program, values, { encoding: 'utf8' })
  return status === 0 ? stdout : undefined
}
const library = (name) => {
  const known = output('/sbin/ldconfig', '-p')
  return known === undefined || known.includes(name)
}

const CHROMIUM = {
  debian: ['chromium', 'chromium-sandbox'],
  isThere: () => Boolean(process.env.CHROMIUM_PATH) || command('chromium', 'chromium-browser', 'google-chrome'),
}
/** What it links to, as far as none of the packages below brings it. */
const FOR_ELECTRON = [
  { debian: ['libgtk-3-0'], isThere: () => library('libgtk-3.so.0') },
  { debian: ['libnss3'], isThere: () => library('libnss3.so') },
  { debian: ['libgbm1'], isThere: () => library('libgbm.so.1') },
]
const FOR_WINDOWS = [
  { debian: ['xclip'], isThere: () => command('xclip') },
  { debian: ['libxt6'], isThere: () => library('libXt.so.6') },
  { debian: ['libxtst6'], isThere: () => library('libXtst.so.6') },
  { debian: ['libxrandr2'], isThere: () => library('libXrandr.so.2') },
]
const hasSessionService = (name) => existsSync(`/usr/share/dbus-1/services/${name}.service`)
const FOR_TYPING = [{ debian: ['at-spi2-core'], isThere: () => hasSessionService('org.a11y.Bus') }]
const FOR_SPEECH = [
  { debian: ['espeak-ng'], isThere: () => command('espeak-ng') },
  { debian: ['sox'], isThere: () => command('sox') },
  { debian: ['alsa-utils'], isThere: () => command('aplay') },
  { debian: ['pulseaudio-utils'], isThere: () => command('pactl') },
]
const FOR_SCREEN_TEXT = [
  { debian: ['tesseract-ocr'], isThere: () => command('tesseract') },
  {
    debian: ['tesseract-ocr-kor'],
    isThere: () => command('tesseract') && output('tesseract', '--list-langs')?.includes('kor'),
  },
]
/** Whisper is fastest as built for this machine; until then, and without them, a slower build is used. */
const FOR_BUILDING = [
  { debian: ['cmake'], isThere: () => command('cmake') },
  { debian: ['ninja-build'], isThere: () => command('ninja') },
  { debian: ['g++'], isThere: () => command('g++') },
]
const FOR_BUILDING_FOR_WINDOWS = [
  { debian: ['g++-mingw-w64-x86-64-posix'], isThere: () => command('x86_64-w64-mingw32-g++-posix') },
]
const FOR_TESTS = [
  { debian: ['ffmpeg'], isThere: () => command('ffmpeg') },
  { debian: ['xvfb'], isThere: () => command('Xvfb') },
  { debian: ['openbox'], isThere: () => command('openbox') },
  { debian: ['xdotool'], isThere: () => command('xdotool') },
  { debian: ['x11-utils'], isThere: () => command('xwininfo') },
  { debian: ['dbus-daemon'], isThere: () => command('dbus-daemon') },
  { debian: ['gnome-keyring'], isThere: () => command('gnome-keyring-daemon') },
  { debian: ['firefox-esr'], isThere: () => command('firefox-esr') },
  { debian: ['featherpad'], isThere: () => command('featherpad') },
  {
    debian: ['libreoffice-writer', 'libreoffice-calc', 'libreoffice-gtk3'],
    isThere: () =>
      ['swriter', 'scalc'].every((name) => existsSync(`/usr/lib/libreoffice/program/${name}`)) &&
      existsSync('/usr/lib/libreoffice/program/libvclplug_gtk3lo.so'),
  },
  { debian: ['mousepad'], isThere: () => command('mousepad') },
  {
    debian: ['ibus-hangul', 'ibus-gtk3'],
    isThere: () => command('ibus-daemon') && existsSync('/usr/share/ibus/component/hangul.xml'),
  },
  {
    debian: ['fcitx5', 'fcitx5-hangul', 'fcitx5-frontend-gtk3'],
    isThere: () => command('fcitx5') && existsSync('/usr/share/fcitx5/addon/hangul.conf'),
  },
  { debian: ['xterm'], isThere: () => command('xterm') },
  { debian: ['poppler-utils'], isThere: () => command('pdftotext') },
  { debian: ['openssl'], isThere: () => command('openssl') },
  { debian: ['imagemagick'], isThere: () => command('import') },
  { debian: ['fonts-noto-cjk'], isThere: () => Boolean(output('fc-list', ':lang=ko')?.trim()) },
]

const FOR_WINE = [
  { debian: ['wine', 'wine64'], isThere: () => command('wine') && command('wineserver') },
  ...FOR_BUILDING_FOR_WINDOWS,
  // Its Electron comes in a Python package, and there in an archive of an archive.
  { debian: ['python3-pip'], isThere: () => Boolean(output('python3', '-m', 'pip', '--version')) },
  { debian: ['p7zip-full'], isThere: () => command('7z') },
  { debian: ['fonts-dejavu-core'], isThere: () => Boolean(output('fc-list', 'DejaVu Sans')?.trim()) },
]

const canHaveWine = process.platform === 'linux' && process.arch === 'x64'
const missingForWine = () => FOR_WINE.filter(({ isThere }) => !isThere()).flatMap(({ debian }) => debian)

/** Whether the program can be run as a Windows program here. */
export const hasWine = () => canHaveWine && missingForWine().length === 0

/** Installs what that takes, or says what is missing. */
export function prepareWine() {
  if (!canHaveWine || hasWine()) return hasWine()
  install(missingForWine())
  if (hasWine()) return true
  console.error(`Not tried as a Windows program, which takes these system packages: ${missingForWine().join(' ')}`)
  return false
}

const canInstall = () => process.getuid() === 0 && command('apt-get')

function install(packages) {
  if (!canInstall()) return
  console.error(`Installing system packages: ${packages.join(' ')}`)
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const apt = (...values) => run('apt-get', ['-qq', ...values], { env: environment })
  // An old list still knows most packages, so that a failed update alone is no reason to stop.
  apt('update')
  apt('install', '-y', '--no-install-recommends', ...packages)
}

/** Installs the system's packages where that needs no question, and else says which are missing. */
export function prepareSystem(purpose) {
  if (process.platform !== 'linux') return
  const forProgram = [...FOR_WINDOWS, ...FOR_TYPING, ...FOR_SPEECH, ...FOR_SCREEN_TEXT]
  const needs = {
    // What can be installed for building comes when the program has started.
    start: [...FOR_ELECTRON, ...forProgram, ...(canInstall() ? [] : FOR_BUILDING)],
    // Its database has to be built.
    'start in an older Electron': [...FOR_ELECTRON, ...forProgram, ...FOR_BUILDING],
    build: FOR_BUILDING,
    'build for Windows': [...FOR_BUILDING, ...FOR_BUILDING_FOR_WINDOWS],
    test: [CHROMIUM, ...forProgram, ...FOR_BUILDING, ...FOR_TESTS],
  }[purpose]
  const missing = () => needs.filter(({ isThere }) => !isThere()).flatMap(({ debian }) => debian)
  if (missing().length > 0) install(missing())
  if (missing().length === 0) return
  console.error(`These system packages are missing: ${missing().join(' ')}`)
  console.error(`On Debian or Ubuntu: sudo apt-get install ${missing().join(' ')}`)
  // Without the others the program starts, and says itself what it can't do.
  if (!purpose.startsWith('start')) process.exit(1)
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
    // All native parts come ready inside their packages, so that no compiler and no script is needed.
    if (npm('ci', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error') !== 0) process.exit(1)
  }
  if (existsSync(ownNode)) return
  // The one exception fetches the Node for this system.
  run(installingNode(), ['installArchSpecificPackage.js'], { cwd: join(root, 'node_modules/node'), stdio: 'ignore' })
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  if (existsSync(ownNode) || major > 22 || (major === 22 && minor >= 18)) return
  console.error('The npm package "node" has no build for this system. Install Node 24 and try again.')
  process.exit(1)
}

export const hasElectron = () => existsSync(join(root, 'node_modules/electron/path.txt'))

/** Downloads Electron, which is no part of its package. On Linux an older one comes from npm where that fails. */
export function prepareElectron() {
  if (hasElectron()) return true
  console.error('Downloading Electron …')
  const { stderr } = spawnSync(node(), [join(root, 'node_modules/electron/install.js')], { encoding: 'utf8' })
  if (hasElectron()) return true
  const [reason] = stderr.replace(/^\w+: /, '').split('\n')
  if (process.platform !== 'linux') {
    console.error(`Electron can't be downloaded (${reason}). Check the connection and try again.`)
    process.exit(1)
  }
  console.error(`Electron can't be downloaded (${reason}), so that an older one is used, from npm.`)
  return false
}

/** Some systems let no program make one that isn't installed for all. */
export const canSandbox = () =>
  process.platform !== 'linux' ||
  (process.getuid() !== 0 && output('unshare', '--user', '--map-root-user', 'true') !== undefined)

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
