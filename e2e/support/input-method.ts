import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { end, until } from './display.ts'
import type { Typing } from './typing.ts'

type InputMethod = 'ibus' | 'fcitx'

const FCITX_PROFILE = `[Groups/0]
Name=Default
Default Layout=us
DefaultIM=hangul

[Groups/0/Items/0]
Name=keyboard-us
Layout=

[Groups/0/Items/1]
Name=hangul
Layout=

[GroupOrder]
0=Default
`

/** What makes programs write through it. */
export const environmentFor = (name: InputMethod) => ({
  GTK_IM_MODULE: name,
  QT_IM_MODULE: name,
  XMODIFIERS: `@im=${name}`,
})

/** Gives a test's desktop a Korean input method, through which everything writes that is opened from now on. */
export async function startInputMethod(name: InputMethod, { desktop, display }: Typing): Promise<() => Promise<void>> {
  Object.assign(desktop.environment, environmentFor(name))
  const settings = join(desktop.environment.XDG_CONFIG_HOME ?? '', 'fcitx5')
  mkdirSync(settings, { recursive: true })
  writeFileSync(join(settings, 'profile'), FCITX_PROFILE)
  const environment = { ...process.env, ...desktop.environment }
  const [program = '', ...values] =
    name === 'ibus'
      ? ['ibus-daemon', '--xim', '--panel', 'disable', '--emoji-extension', 'disable']
      : ['fcitx5', '--disable=wayland']
  const daemon = spawn(program, values, { env: environment, stdio: 'ignore' })
  const inEnvironment = (...command: string[]) =>
    display.run('env', ...Object.entries(desktop.environment).map(([key, value]) => `${key}=${value}`), ...command)
  const choose = name === 'ibus' ? ['ibus', 'engine', 'hangul'] : ['fcitx5-remote', '-s', 'hangul']
  await until(name, () =>
    inEnvironment(...choose).then(
      () => true,
      () => undefined,
    ),
  )
  return async () => void (await end(daemon))
}
