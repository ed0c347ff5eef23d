import { causeOf } from '../../../shared/errors.ts'
import { getLogger } from '../logger.ts'
import { bindKeyState } from './input-state.ts'

let getAsyncKeyState: ((vk: number) => number) | null | undefined

/** By virtual-key codes; null when the system doesn't say. */
export function isAnyKeyDown(vks: readonly number[]): boolean | null {
  if (getAsyncKeyState === undefined) getAsyncKeyState = loadKeyState()
  if (getAsyncKeyState === null) return null
  const read = getAsyncKeyState
  try {
    return vks.some((vk) => (read(vk) & 0x8000) !== 0)
  } catch {
    return null
  }
}

function loadKeyState(): ((vk: number) => number) | null {
  if (process.platform !== 'win32') return null
  try {
    return bindKeyState()
  } catch (thrown) {
    getLogger('win32-key-state').warn(
      `GetAsyncKeyState 사용 불가 — 수정자 키는 입력 훅 추적으로만 판단 (${causeOf(thrown)})`,
    )
    return null
  }
}
