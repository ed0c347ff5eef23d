import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { pressOnX11 } from './keys.ts'

/** What tells the engine in use, such as "mozc", "libpinyin" or "keyboard-us". */
const TELLERS = { fcitx: ['fcitx5-remote', '-n'], ibus: ['ibus', 'engine'] } as const
const PATIENCE_MS = 1000
/** In these Enter leaves the Latin letters that were typed. */
const TAKES_SPACE = /pinyin|shuangpin|rime|wubi|cangjie|chewing|bopomofo|zhuyin|^py$|^sp$/i
const IS_JAPANESE = /mozc|anthy|kkc|skk|akaza|hazkey|canna|wnn|:ja:/i

/**
 * Japanese input methods, and Chinese ones under ibus, keep all keys for themselves until what they show is accepted,
 * which this does as the user would. False, and nothing pressed, where another or none is in use, or where Enter might
 * send a message: Latin letters at the caret are no Japanese that waits.
 */
export async function acceptCompositionOnX11(isBehindLatin: () => Promise<boolean>): Promise<boolean> {
  const { engine } = await readInputMethod()
  if (TAKES_SPACE.test(engine)) return pressOnX11([['space']])
  return IS_JAPANESE.test(engine) && !(await isBehindLatin()) && pressOnX11([['Return']])
}

/**
 * Chinese ones under fcitx let a paste through, which the composition then takes the place of. Switched off for a
 * moment, they leave it as typed, and do nothing where there is none.
 */
export async function closeLeakyCompositionOnX11(): Promise<void> {
  const { framework, engine } = await readInputMethod()
  if (framework !== 'fcitx' || !TAKES_SPACE.test(engine)) return
  for (const value of ['-c', '-o']) await ask('fcitx5-remote', value)
}

async function readInputMethod(): Promise<{ framework?: string; engine: string }> {
  const [, framework] = /@im=(fcitx|ibus)/.exec(process.env.XMODIFIERS ?? '') ?? []
  if (!framework) return { engine: '' }
  const [program, value] = TELLERS[framework as keyof typeof TELLERS]
  return { framework, engine: await ask(program, value) }
}

async function ask(program: string, ...values: string[]): Promise<string> {
  const answering = promisify(execFile)(program, values, { timeout: PATIENCE_MS })
  return (await answering.catch(() => ({ stdout: '' }))).stdout.trim()
}
