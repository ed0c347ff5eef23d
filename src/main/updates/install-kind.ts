import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const PORTABLE_INSTALL_MARKER = 'portable-install.json'
/** The installer leaves it beside the program. */
const NSIS_UNINSTALLER = /^Uninstall .+\.exe$/i

const log = getLogger('UpdateService')

interface InstallProbe {
  platform: string
  exeDirEntries: string[]
  hasPortableMarker: boolean
  portableExecutableDir?: string
}

interface InstallKind {
  kind: 'installer' | 'portable'
  reason: 'not-windows' | 'nsis-uninstaller' | 'portable-marker' | 'portable-target' | 'no-nsis-uninstaller'
}

export function probeInstall(): InstallProbe {
  const folder = dirname(app.getPath('exe'))
  let exeDirEntries: string[] = []
  try {
    exeDirEntries = readdirSync(folder)
  } catch (thrown) {
    log.warn(`설치 디렉터리 확인 실패(${folder}): ${causeOf(thrown)}`)
  }
  return {
    platform: process.platform,
    exeDirEntries,
    hasPortableMarker: existsSync(join(process.resourcesPath ?? folder, PORTABLE_INSTALL_MARKER)),
    portableExecutableDir: process.env.PORTABLE_EXECUTABLE_DIR,
  }
}

/** Only a folder that the installer owns can be replaced in place, whatever else was copied into it. */
export function detectInstallKind(probe: InstallProbe): InstallKind {
  if (probe.platform !== 'win32') return { kind: 'installer', reason: 'not-windows' }
  if (probe.exeDirEntries.some((name) => NSIS_UNINSTALLER.test(name))) {
    return { kind: 'installer', reason: 'nsis-uninstaller' }
  }
  if (probe.hasPortableMarker) return { kind: 'portable', reason: 'portable-marker' }
  return { kind: 'portable', reason: probe.portableExecutableDir ? 'portable-target' : 'no-nsis-uninstaller' }
}
