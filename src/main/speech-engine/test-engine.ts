import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { vi } from 'vitest'
import { type EngineScript, writeScript } from '../../../speech-engine/script.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { LocalSTTService } from './local-stt-service.ts'
import { SidecarSupervisor, type SupervisorOptions } from './sidecar-supervisor.ts'

/** For tests: the service with an engine that follows a script, on a data folder of its own. */
export function createTestEngine(options: Partial<SupervisorOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'speech-'))
  const scriptFile = join(folder, 'script.json')
  const held = join(folder, 'go-on')
  app.setPath('userData', folder)
  vi.stubEnv('SPEECH_ENGINE_SCRIPT', scriptFile)
  initInMemoryConfig({ sttModelId: 'tiny' })
  const supervisor = new SidecarSupervisor({
    basePort: 19_100,
    healthIntervalMs: 50,
    restartBackoffMs: 100,
    ...options,
  })
  const service = new LocalSTTService(supervisor)
  const script = (steps: EngineScript) => writeScript(scriptFile, steps)
  script({ text: 'hello' })

  return {
    folder,
    supervisor,
    service,
    script,
    /** Holds the next request to a path from its arrival until `goOn`. */
    async hold(path: string, steps: EngineScript, ask: () => void): Promise<void> {
      rmSync(held, { force: true })
      script({ ...steps, faults: [{ path, kind: 'slow', until: held }] })
      ask()
      await vi.waitUntil(() => !readFileSync(scriptFile, 'utf8').includes(held))
    },
    goOn: () => writeFileSync(held, ''),
    installModel(id: string): void {
      mkdirSync(join(folder, 'whisper-models', id), { recursive: true })
      writeFileSync(join(folder, 'whisper-models', id, 'model.bin'), '')
    },
    async remove(): Promise<void> {
      await service.dispose()
      vi.unstubAllEnvs()
      if (existsSync(folder)) rmSync(folder, { recursive: true })
    },
  }
}
