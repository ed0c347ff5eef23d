import type { ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { getLogger } from '../system/logger.ts'
import { getSidecarCommand, type SidecarLaunch } from '../system/paths.ts'

const log = getLogger('SidecarLaunch')

/** Says how the engine starts, and installs it first where the build carries none. */
export async function resolveSidecarLaunch(): Promise<SidecarLaunch> {
  try {
    return getSidecarCommand()
  } catch (thrown) {
    if (!isNotInstalled(thrown)) throw thrown
  }
  log.info('로컬 음성 엔진을 확인합니다 (없거나 낡았으면 새로 받습니다)')
  const command = await getRuntimeProvisioner().ensure('sidecar')
  log.info(`사이드카 경로 확정: ${command} (provisioned)`)
  return { command, args: [], source: 'provisioned' }
}

export function isSidecarLaunchAvailableOffline(): boolean {
  try {
    getSidecarCommand()
    return true
  } catch (thrown) {
    return isNotInstalled(thrown) && getRuntimeProvisioner().isInstalled('sidecar')
  }
}

export function spawnFailureError(error: NodeJS.ErrnoException, launch: SidecarLaunch): VyraError {
  const message =
    error.code === 'ENOENT'
      ? `Sidecar 실행 파일을 찾을 수 없습니다: ${launch.command} (${launch.source}). ${MISSING_HINTS[launch.source]}`
      : `Sidecar 프로세스 에러: ${error.message}`
  return new VyraError(ErrorCode.STTSidecarSpawnFailed, message)
}

export function pipeSidecarLogs(child: ChildProcess): void {
  const output = getLogger('sidecar')
  forwardLines(child.stdout, output.info)
  forwardLines(child.stderr, output.warn)
}

const DAMAGED = '번들된 사이드카 실행 파일이 손상되었거나 백신이 차단했습니다. 앱을 다시 설치하세요.'
const MISSING_HINTS: Record<SidecarLaunch['source'], string> = {
  bundled: DAMAGED,
  provisioned: DAMAGED,
  venv: '사이드카 가상환경이 손상되었습니다. sidecar 폴더에서 "python3 -m venv .venv"를 다시 실행하세요.',
  python: '시스템 Python을 찾을 수 없습니다. sidecar 폴더에서 "python3 -m venv .venv"로 가상환경을 만드세요.',
}

function isNotInstalled(thrown: unknown): boolean {
  return thrown instanceof VyraError && thrown.code === ErrorCode.STTEngineNotInstalled
}

function forwardLines(stream: Readable | null, write: (line: string) => void): void {
  let unfinished = ''
  stream?.setEncoding('utf8').on('data', (text: string) => {
    const lines = (unfinished + text).split('\n')
    unfinished = lines.pop() ?? ''
    for (const line of lines) if (line.trim()) write(line.trim())
  })
}
