import { Arch } from 'electron-builder'
import { checkPackage } from './scripts/components/check-package.mjs'
import { makeModules } from './scripts/make-components.mjs'
import { SERVICE_ADDRESSES } from './src/shared/settings/service-addresses.ts'

const { updateFeed } = SERVICE_ADDRESSES

/** What a system's package holds. The packer's own search would take this computer's native parts. */
const filesFor = (platform) => [
  'dist/{main,bridge,renderer}/**',
  'src/locales/*.json',
  'package.json',
  '!node_modules/**',
  { from: `dist/modules/${platform}-\${arch}/packages`, to: 'node_modules' },
]

/** Each system has its own speech engine and ffmpeg. */
const componentsFor = (platform) => [
  { from: `dist/components/${platform}-\${arch}`, filter: ['{sidecar,ffmpeg}/**'] },
  { from: `dist/modules/${platform}-\${arch}/licences`, to: 'licences' },
]

const systemOf = ({ electronPlatformName, arch }) => `${electronPlatformName}-${Arch[arch]}`

/** The installers. `scripts/make-components.mjs` makes the speech engine and ffmpeg before. */
export default {
  appId: 'com.vyra.voice',
  productName: 'Vyra Zared',
  directories: { output: 'dist/packages', buildResources: 'build' },
  extraResources: [
    { from: 'resources/sounds', to: 'sounds' },
    { from: 'resources/cmaps', to: 'cmaps' },
    { from: 'node_modules/unpdf/dist/licenses', to: 'licences/pdf' },
    { from: 'build', to: 'icons', filter: ['icon*.{png,ico}', '!icon-mac.png'] },
    // As their authors made them, each with its licence.
    ...['de', 'en', 'en-gb', 'es', 'fr', 'it', 'ko', 'pt', 'vi'].map((language) => ({
      from: `node_modules/dictionary-${language}`,
      to: `dictionaries/${language}`,
      filter: ['index.aff', 'index.dic', 'license'],
    })),
  ],
  // All native parts come ready inside their packages.
  npmRebuild: false,
  // Systems load these from real files only.
  asarUnpack: ['**/*.{node,dll,dylib,so}'],
  beforePack: (context) => makeModules(systemOf(context)),
  afterPack: (context) => checkPackage(context.packager.getResourcesDir(context.appOutDir), systemOf(context)),
  protocols: { name: 'Vyra Zared', schemes: ['vyra-voice'] },
  // Without this the installed program has no cache for its updates.
  publish: updateFeed ? { provider: 'generic', url: updateFeed } : null,
  win: {
    files: filesFor('win32'),
    extraResources: componentsFor('win32'),
    target: 'nsis',
    // By default only programs are signed, and some machines load no library without a signature.
    signExts: ['.exe', '.dll', '.node'],
  },
  nsis: { oneClick: false, allowToChangeInstallationDirectory: true },
  mac: {
    files: filesFor('darwin'),
    extraResources: componentsFor('darwin'),
    // The updater reads the zip.
    target: ['dmg', 'zip'],
    icon: 'build/icon-mac.png',
    // The microphone is recorded in a process of its own. By default these may not.
    entitlementsInherit: 'build/entitlements.mac.plist',
    // The ready Whisper for Apple's processors can't be loaded by an older system, others take what the keys need.
    minimumSystemVersion: process.arch === 'arm64' ? '15.0' : '14.0',
    category: 'public.app-category.productivity',
    extendInfo: {
      NSMicrophoneUsageDescription: 'Vyra Zared writes what you say.',
      NSAudioCaptureUsageDescription: 'Vyra Zared captions what your Mac plays.',
      NSAppleEventsUsageDescription: 'Vyra Zared asks which window you speak into.',
    },
  },
  linux: {
    files: filesFor('linux'),
    extraResources: componentsFor('linux'),
    target: 'AppImage',
    // The desktop finds the window's entry by it.
    syncDesktopName: true,
    category: 'Utility',
  },
}
