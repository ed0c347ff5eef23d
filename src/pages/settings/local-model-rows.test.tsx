import { MantineProvider } from '@mantine/core'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import en from '../../locales/en.json'
import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'
import type { ModelServer } from '../language/use-model-server.ts'

vi.stubGlobal('window', { desktopApi: {} })
const { I18nProvider } = await import('../texts/i18n.tsx')
const { LocalModelRows } = await import('./local-model-rows.tsx')

test.each([
  ['one that does its work', ['llama3.2:3b'], 'llama3.2:3b'],
  ['itself as soon as it is chosen', ['llama3.2:3b', 'gemma4:e4b'], 'gemma4:e4b'],
  ['itself where there is none', [], 'gemma4:e4b'],
])('in place of the recommended model the settings show %s', (_what, installed, shown) => {
  const models = installed.map((name) => ({ name, sizeBytes: 2e9 }))
  // What it was before the choice.
  const server = { status: null, models, activeModel: 'llama3.2:3b' } as unknown as ModelServer
  const page = renderToStaticMarkup(
    <MantineProvider>
      <I18nProvider first={{ locale: 'en', catalog: en }} save={vi.fn()}>
        <LocalModelRows config={CONFIG_DEFAULTS} server={server} onUpdateConfig={vi.fn()} />
      </I18nProvider>
    </MantineProvider>,
  )
  expect(page).toContain(` value="${shown} `)
})
