import { SERVICE_ADDRESSES } from './src/shared/settings/service-addresses.ts'

const { updateFeed } = SERVICE_ADDRESSES

/** The installers. The speech engine and ffmpeg are no part of them: the program downloads them when needed. */
export default {
  appId: 'com.vyra.voice',
  productName: 'Vyra Zared',
  directories: { output: 'dist/packages', buildResources: 'build' },
  files: [
    'dist/{main,bridge,renderer}/**',
    'src/locales/*.json',
    'package.json',
    // The speech engine's own.
    '!node_modules/{@fugood,@jellybrick,sherpa-onnx*}/**',
    '!node_modules/@picovoice/*/lib/raspberry-pi/**',
  ],
  extraResources: [
    { from: 'resources/sounds', to: 'sounds' },
    { from: 'build', to: 'icons', filter: ['icon.png', 'icon.ico'] },
  ],
  // All native parts come ready inside their packages.
  npmRebuild: false,
  protocols: { name: 'Vyra Zared', schemes: ['vyra-voice'] },
  // Without this the installed program has no cache for its updates.
  publish: updateFeed ? { provider: 'generic', url: updateFeed } : null,
  win: { target: 'nsis' },
  nsis: { oneClick: false, allowToChangeInstallationDirectory: true },
  mac: {
    // The updater reads the zip.
    target: ['dmg', 'zip'],
    icon: 'build/icon-mac.png',
    category: 'public.app-category.productivity',
    extendInfo: { NSMicrophoneUsageDescription: 'Vyra Zared writes what you say.' },
  },
  linux: { target: 'AppImage', category: 'Utility' },
}
