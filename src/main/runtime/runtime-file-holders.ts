import { isAbsolute, relative, resolve, sep } from 'node:path'
import { ErrorCode, errorFrom } from '../../shared/errors.ts'

export type Reacquire = () => Promise<void>

/** A running user of installed files, which must let go of them before they can be replaced. */
interface RuntimeFileHolder {
  name: string
  release(): Promise<Reacquire>
}

class RuntimeFileHolderRegistry {
  #registrations: { dir: string; holder: RuntimeFileHolder }[] = []

  register(dir: string, holder: RuntimeFileHolder): () => void {
    const registration = { dir, holder }
    this.#registrations.push(registration)
    return () => {
      this.#registrations = this.#registrations.filter((other) => other !== registration)
    }
  }

  holdersUnder(dir: string): RuntimeFileHolder[] {
    const inside = this.#registrations.filter((registration) => isInside(dir, registration.dir))
    return [...new Set(inside.map(({ holder }) => holder))]
  }

  /** Answers how all of them take the files up again, in the opposite order. */
  async releaseUnder(dir: string): Promise<Reacquire> {
    const released: Reacquire[] = []
    for (const holder of this.holdersUnder(dir)) {
      try {
        released.unshift(await holder.release())
      } catch (thrown) {
        await reacquireAll(released)
        throw errorFrom(thrown, ErrorCode.STTSidecarSpawnFailed, `${holder.name} 이(가) 런타임 파일을 놓지 못했습니다`)
      }
    }
    return async () => {
      const failures = await reacquireAll(released)
      if (failures.length > 1) throw new AggregateError(failures, '런타임 사용자를 다시 시작하지 못했습니다')
      if (failures.length === 1) throw failures[0]
    }
  }
}

let registry: RuntimeFileHolderRegistry | undefined

export function getRuntimeFileHolders(): RuntimeFileHolderRegistry {
  registry ??= new RuntimeFileHolderRegistry()
  return registry
}

async function reacquireAll(released: Reacquire[]): Promise<unknown[]> {
  const failures: unknown[] = []
  for (const reacquire of released) await reacquire().catch((thrown) => failures.push(thrown))
  return failures
}

function isInside(dir: string, other: string): boolean {
  const path = relative(resolve(dir), resolve(other))
  return path === '' || (!isAbsolute(path) && path !== '..' && !path.startsWith(`..${sep}`))
}
