import { expect, test } from 'vitest'
import english from '../../locales/en.json'
import japanese from '../../locales/ja.json'
import { ErrorCode, errorFrom, ipcError, VyraError, wrapError } from '../errors.ts'
import { resolveTranslationWithFallback } from '../texts/lookup.ts'
import type { Translate } from '../texts/text-key.ts'
import { dictationErrorText } from './dictation-error.ts'
import { errorText } from './explain-error.ts'

const t: Translate = (key, values) => resolveTranslationWithFallback(key, english, undefined, undefined, values)

const systemError = (code: string, more = {}) => Object.assign(new Error(`${code}: /home/someone/x`), { code, ...more })
const fetchError = (cause: unknown) => new TypeError('fetch failed', { cause })
const save = (thrown: unknown) => wrapError(thrown, ErrorCode.DBWriteFailed, 'Save failed')

test.each<[string, unknown, string]>([
  ['the reason given', new VyraError(300, 'x').because('history.entries', { count: 2 }), '2 entries'],
  ['a full disk', save(systemError('ENOSPC')), "There isn't enough free disk space. Free some space, then try again."],
  [
    'a drive that was pulled out',
    save(systemError('SQLITE_IOERR_WRITE')),
    "The disk can't be read or written. Check that it's connected. If it keeps happening, restart the app.",
  ],
  [
    'a missing network under the HTTP client',
    save(fetchError(new AggregateError([systemError('ENETUNREACH')]))),
    "The server can't be reached. Check your internet connection, then try again.",
  ],
  [
    'a server of this machine, which its caller names',
    errorFrom(fetchError(systemError('ECONNREFUSED', { address: '127.0.0.1' })), ErrorCode.LLMServerUnreachable, 'x'),
    "The AI model server (Ollama) isn't running. Start Ollama, then try again.",
  ],
  [
    'the reason below a failure of another code',
    errorFrom(new VyraError(ErrorCode.LLMServerUnreachable, 'x'), ErrorCode.MeetingChatFailed, 'Chat failed'),
    "The AI model server (Ollama) isn't running. Start Ollama, then try again.",
  ],
  ['an answer that crossed the bridge', ipcError(ErrorCode.HistoryNotFound, 'x').error, t('error.gone')],
  ['anything else', 'broken', `${t('error.general')} ${t('error.general.next' as never)}`],
])('%s', (_, error, text) => {
  expect(errorText(error, t)).toBe(text)
})

test('a reason survives being stored and read again', () => {
  const error = new VyraError(703, 'x').because('error.diskFull')
  expect(VyraError.fromJSON(JSON.parse(JSON.stringify(error))).reason).toEqual({ key: 'error.diskFull' })
})

test.each<[string, Parameters<typeof dictationErrorText>[0], string]>([
  ['its kind', { code: 420 }, t('zared.error.micOpen')],
  [
    'the reason',
    { code: 110, reason: { key: 'error.diskFull' } },
    "There isn't enough free disk space. Free some space, then try again.",
  ],
  [
    'both where the text was lost',
    { code: 320, reason: { key: 'error.cancelled' } },
    `${t('zared.error.llmFailed')} ${t('error.cancelled')}`,
  ],
  ['what any error tells', { code: 762 }, t('error.command')],
])('a failed dictation tells %s', (_, error, text) => {
  expect(dictationErrorText(error, t)).toBe(text)
})

test('its sentences have no blank between them in Japanese', () => {
  const inJapanese: Translate = (key) => resolveTranslationWithFallback(key, japanese)
  const text = dictationErrorText({ code: 320, reason: { key: 'error.diskFull' } }, inJapanese)
  expect(text).toBe(japanese['zared.error.llmFailed'] + japanese['error.diskFull'] + japanese['error.diskFull.next'])
})
