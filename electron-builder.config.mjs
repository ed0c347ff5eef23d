import { SERVICE_ADDRESSES } from './src/shared/settings/service-addresses.ts'

const { updateFeed } = SERVICE_ADDRESSES

/** What a system's package holds. The recorder's library has names of its own for the systems. */
const filesFor = (platform, recorder) => [
  'dist/{main,bridge,renderer}/**',
  'src/locales/*.json',
  'package.json',
  // The speech engine's own.
  '!node_modules/{@ffmpeg-installer,@fugood,@jellybrick,sherpa-onnx*}/**',
  // Other systems' native parts.
  `!node_modules/{better-sqlite3,uiohook-napi}/prebuilds/!(${platform}-*){,/**}`,
  `!node_modules/@nut-tree-fork/libnut-!(${platform})/**`,
  `!node_modules/@picovoice/*/lib/!(${recorder})/**`,
  // What packages bring for browsers and compilers.
  '!node_modules/**/*.{c,cc,cpp,cts,h,hh,hpp,inc,map,mts,S,tsbuildinfo}',
  '!node_modules/jimp/browser/**',
  '!node_modules/docx/dist/!(index.mjs)',
]

/** Each system has its own speech engine and ffmpeg. */
const componentsFor = (platform) => [{ from: `dist/components/${platform}-\${arch}`, filter: ['{sidecar,ffmpeg}/**'] }]

/** The installers. `scripts/make-components.mjs` makes the speech engine and ffmpeg before. */
export default {
  appId: 'com.vyra.voice',
  productName: 'Vyra Zared',
  directories: { output: 'dist/packages', buildResources: 'build' },
  extraResources: [
    { from: 'resources/sounds', to: 'sounds' },
    { from: 'build', to: 'icons', filter: ['icon.png', 'icon.ico'] },
    // As their authors made them, each with its licence.
    ...['de', 'en', 'en-gb', 'es', 'fr', 'it', 'ko', 'pt', 'vi'].map((language) => ({
      from: `node_modules/dictionary-${language}`,
      to: `dictionaries/${language}`,
      filter: ['index.aff', 'index.dic', 'license'],
    })),
  ],
  // All native parts come ready inside their packages.
  npmRebuild: false,
  protocols: { name: 'Vyra Zared', schemes: ['vyra-voice'] },
  // Without this the installed program has no cache for its updates.
  publish: updateFeed ? { provider: 'generic', url: updateFeed } : null,
  win: { files: filesFor('win32', 'windows'), extraResources: componentsFor('win32'), target: 'nsis' },
  nsis: { oneClick: false, allowToChangeInstallationDirectory: true },
  mac: {
    files: filesFor('darwin', 'mac'),
    extraResources: componentsFor('darwin'),
    // The updater reads the zip.
    target: ['dmg', 'zip'],
    icon: 'build/icon-mac.png',
    category: 'public.app-category.productivity',
    extendInfo: {
      NSMicrophoneUsageDescription: 'Vyra Zared writes what you say.',
      NSAudioCaptureUsageDescription: 'Vyra Zared captions what your Mac plays.',
      NSAppleEventsUsageDescription: 'Vyra Zared asks which window you speak into.',
    },
  },
  linux: {
    files: filesFor('linux', 'linux'),
    extraResources: componentsFor('linux'),
    target: 'AppImage',
    category: 'Utility',
  },
}
