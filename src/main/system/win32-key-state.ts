import { causeOf } from '../../shared/errors.ts'
import { loadForeignFunctions } from './foreign-functions.ts'
import { getLogger } from './logger.ts'

let getAsyncKeyState: ((vk: number) => number) | null | undefined

/** By virtual-key codes; null when the system doesn't say. */
export function isAnyKeyDown(vks: readonly number[]): boolean | null {
  if (getAsyncKeyState === undefined) getAsyncKeyState = bindKeyState()
  if (getAsyncKeyState === null) return null
  const read = getAsyncKeyState
  try {
    return vks.some((vk) => (read(vk) & 0x8000) !== 0)
  } catch {
    return null
  }
}

function bindKeyState(): ((vk: number) => number) | null {
  if (process.platform !== 'win32') return null
  try {
    return loadForeignFunctions().load('user32.dll').func('int16_t __stdcall GetAsyncKeyState(int32_t vKey)')
  } catch (thrown) {
    getLogger('win32-key-state').warn(
      `GetAsyncKeyState 사용 불가 — 수정자 키는 입력 훅 추적으로만 판단 (${causeOf(thrown)})`,
    )
    return null
  }
}
