import { expect, test } from 'vitest'
import { detectInstallKind } from './install-kind.ts'

test.each([
  ['win32', ['uninstall x.EXE'], true, undefined, 'installer', 'nsis-uninstaller'],
  ['win32', ['Uninstall .exe'], true, 'D:\\', 'portable', 'portable-marker'],
  ['win32', [], false, 'D:\\', 'portable', 'portable-target'],
  ['win32', [], false, '', 'portable', 'no-nsis-uninstaller'],
  ['darwin', [], true, undefined, 'installer', 'not-windows'],
])('%s with %j, marker %s and folder %s: %s', (platform, exeDirEntries, hasPortableMarker, folder, kind, reason) => {
  const probe = { platform, exeDirEntries, hasPortableMarker, portableExecutableDir: folder }
  expect(detectInstallKind(probe)).toEqual({ kind, reason })
})
