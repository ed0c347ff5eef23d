import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { acceptCompositionOnX11 } from './input-method.ts'

const pressed = vi.hoisted(() => [] as string[])
vi.mock('./keys.ts', () => ({ pressOnX11: ([keys]: string[][]) => pressed.push(...(keys ?? [])) > 0 }))

test.runIf(process.platform === 'linux').each([
  ['mozc-jp', ['Return']],
  ['libpinyin', ['space']],
  ['hangul', []],
  ['Unikey', []],
  ['xkb:us::eng', []],
])('with %s, which may keep a paste for itself or not, it presses %j and sends no message', async (engine, keys) => {
  const folder = mkdtempSync(join(tmpdir(), 'input-method-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'ibus'), `#!/bin/sh\necho ${engine}\n`)
  chmodSync(join(folder, 'ibus'), 0o755)
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubEnv('XMODIFIERS', '@im=ibus')
  pressed.length = 0
  expect(await acceptCompositionOnX11(async () => false)).toBe(keys.length > 0)
  expect(pressed).toEqual(keys)
})
