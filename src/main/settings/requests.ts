import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { configGet, configGetAll, configReset, configSet } from './config-service.ts'
import { setAndTell } from './set-and-tell.ts'

/** The page is drawn with them, and doesn't wait for the services. */
export function answerWithSettings(): void {
  handle('config:getAll', () => configGetAll())
}

export function registerConfigHandlers(): void {
  handle('config:get', ({ key }) => configGet(requiredText(key, 'key')), {
    code: ErrorCode.ConfigReadFailed,
    message: ({ key }) => `Failed to read config key ${key}`,
  })
  handle('config:set', ({ key, value }) => setAndTell(requiredText(key, 'key'), value), {
    code: ErrorCode.ConfigWriteFailed,
    message: ({ key }) => `Failed to write config key ${key}`,
  })
  handle('config:reset', (request) => configReset(keyToReset(request)), {
    code: ErrorCode.ConfigResetFailed,
    message: 'Failed to reset config',
  })
  handle('config:getTheme', () => configGet('theme'))
  handle('config:setTheme', ({ theme }) => setAndTell('theme', requiredText(theme, 'theme')))
  handle('config:getLanguage', () => configGet('language'))
  handle('config:setLanguage', ({ language }) => configSet('language', requiredText(language, 'language')))
}

/** Only a request that names no key resets everything: a malformed one must not cost the user all settings. */
function keyToReset(request: unknown): string | undefined {
  if (request === undefined || request === null) return undefined
  if (typeof request !== 'object') throw new TypeError('The request must be a record')
  const { key } = request as { key?: unknown }
  return key === undefined ? undefined : requiredText(key, 'key')
}

function requiredText(value: unknown, name: string): string {
  if (typeof value !== 'string') throw new TypeError(`"${name}" must be a text`)
  return value
}
