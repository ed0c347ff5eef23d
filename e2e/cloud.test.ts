import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '../outside/cloud/backend.ts'
import { makeCertificate } from '../outside/cloud/certificate.ts'
import { signIn } from './support/account.ts'
import { until } from './support/display.ts'
import { ask, type Program, startProgram } from './support/program.ts'
import { removeFolder } from './support/remove-folder.ts'
import { openKeyring, openSessionBus, type SessionBus } from './support/session-bus.ts'
import { writeProgram } from './support/stand-ins.ts'

const folder = mkdtempSync(join(tmpdir(), 'vyra-cloud-'))
const file = (name: string) => join(folder, name)
const read = (name: string) => readFileSync(file(name), 'utf8')

const FIELD = { id: 'who', name: 'who', label: 'Who', promptText: 'Who?', required: true, maxDurationSec: 30 }

let backend: Backend
let bus: SessionBus
let closeKeyring: () => Promise<unknown>
let program: Program
let main: Page

beforeAll(async () => {
  const certificate = makeCertificate()
  writeFileSync(file('certificate'), certificate.cert)
  writeFileSync(file('opened'), '')
  // The person's browser, as far as the sign-in needs one.
  writeProgram(file('xdg-open'), `printf %s "$1" > ${file('opened')}`)
  backend = await startBackend({ certificate })
  bus = await openSessionBus(folder)
  closeKeyring = await openKeyring(bus, folder)
  program = await startProgram({
    settings: { language: 'en' },
    args: ['--password-store=gnome-libsecret'],
    environment: {
      SUPABASE_URL: backend.url,
      SUPABASE_ANON_KEY: 'key',
      NODE_EXTRA_CA_CERTS: file('certificate'),
      PATH: [folder, process.env.PATH].join(delimiter),
      DBUS_SESSION_BUS_ADDRESS: bus.address,
    },
  })
  main = program.main
})
afterAll(async () => {
  await program?.stop()
  await closeKeyring?.()
  await bus?.stop()
  await backend?.stop()
  removeFolder(folder)
})

const button = (name: string) => main.getByRole('button', { name, exact: true })

test('someone signs in with the browser, and both sides hear of changes at once', async () => {
  await main.evaluate(() =>
    (
      globalThis as unknown as { desktopApi: typeof import('../src/pages/desktop-api.ts').desktopApi }
    ).desktopApi.dictionary.add({
      word: 'Zared',
    }),
  )
  await button('Settings').click()
  await main.getByRole('tab', { name: 'Cloud' }).click()
  expect(backend.requests).toEqual([])
  await button('Google').click()
  await main.getByText('Finish signing in in your browser.').waitFor()
  await program.startAgain('vyra-voice://auth-callback?error=access_denied')
  await main.getByText("The sign-in wasn't finished.").waitFor()
  expect(await main.getByText('Finish signing in in your browser.').count()).toBe(0)
  writeFileSync(file('opened'), '')
  await button('Google').click()
  const address = await until('the browser', () => read('opened'))
  const page = await backend.accounts.answer('authorize', new URL(address), new Headers(), '')
  const link = page.headers.get('location') ?? ''
  await program.startAgain(link)
  await main.getByText('Signed in as ann@example.com').waitFor()
  await main.getByText('Every change is uploaded').waitFor()
  const words = () => backend.database.query<{ word: string }>('select word from dictionary')
  await until('the term', async () => (await words()).length > 0)
  backend.fault = () => ({ status: 503 })
  await button('Sync now').click()
  await main.getByText(/^Syncing couldn't be finished/).waitFor()
  backend.fault = undefined

  await main.getByRole('tab', { name: 'STT' }).click()
  await main.getByRole('combobox', { name: 'Engine' }).click()
  await main.getByRole('option', { name: /Vyra Cloud/ }).click()
  await button('Test connection').click()
  await main.getByText(/^Connected in/).waitFor()

  await main.locator('nav').getByRole('button', { name: 'Records' }).click()
  await backend.database.query(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), id, 'Said on the phone', 'dictation', 'completed' from auth.users`)
  await main.getByText('Said on the phone').first().waitFor()

  await backend.database.query(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), id, 'Deleted soon', 'dictation', 'completed' from auth.users`)
  await main.getByText('Deleted soon').first().click()
  await button('Edit').click()
  await main.getByRole('textbox', { name: 'Original' }).fill('Typed here')
  await backend.database.query("delete from history where original_text = 'Deleted soon'")
  await main.getByText('You can still copy your text.').waitFor()
  await button('Copy').click()
  expect(await program.display.copied()).toBe('Typed here')

  await main.locator('nav').getByRole('button', { name: 'Dictionary' }).click()
  await main.getByRole('button', { name: 'Edit Zared' }).click()
  await main.getByRole('textbox', { name: 'Word', exact: true }).fill('Vyra Zared')
  await backend.database.query('delete from dictionary')
  await main.getByText('0 words').waitFor()
  await button('Save').click()
  await until('the word again', async () => (await words()).length > 0)
  expect(await words()).toEqual([{ word: 'Vyra Zared' }])

  await ask(program, 'instruction.create', { name: 'Mail', description: '', prompt: 'Write a mail.\nBe short.' })
  const form = { name: 'Visit', description: '', fields: [FIELD], outputFormat: '{{who}}' }
  await ask(program, 'dictationTemplate.create', form)
  const stored = async (column: string, table: string) => {
    const rows = await backend.database.query<Record<string, string>>(`select ${column} from ${table}`)
    return rows[0]?.[column]
  }
  await until('both', async () => (await stored('prompt', 'custom_instructions')) && stored('name', 'user_templates'))
  await main.locator('nav').getByRole('button', { name: 'Commands' }).click()
  await button('Edit Mail').click()
  await main.getByLabel('Prompt Template').fill('Write a mail.\nBe brief.')
  await backend.database.query(
    "update custom_instructions set name = 'Letter', prompt = replace(prompt, 'mail', 'letter')",
  )
  await button('Edit Letter').waitFor({ state: 'attached' })
  await button('Save').click()
  await until(
    'the prompt of here',
    async () => (await stored('prompt', 'custom_instructions')) === 'Write a mail.\nBe brief.',
  )
  expect(await stored('name', 'custom_instructions')).toBe('Letter')
  await button('Dictation Templates').click()
  await button('Edit Visit').click()
  await main.getByLabel('Template Name').fill('Visits')
  await backend.database.query('delete from user_templates')
  await button('Edit Visit').waitFor({ state: 'detached' })
  await button('Save').click()
  await until('the form again', async () => (await stored('name', 'user_templates')) === 'Visits')

  await backend.database.query(`with meeting as (insert into meetings (id, user_id, title, status, started_at)
      select gen_random_uuid(), id, 'Weekly', 'completed', now() from auth.users returning id, user_id)
    insert into meeting_documents (id, user_id, meeting_id, template_type, title, content)
      select gen_random_uuid(), user_id, id, 'minutes', 'Minutes', E'Agreed\n- [ ] call' from meeting`)
  await main.locator('nav').getByRole('button', { name: 'Meeting' }).click()
  await main.getByText('Weekly').first().click()
  await main.getByRole('tab', { name: /^Documents/ }).click()
  await button('Edit').click()
  const minutes = main.getByRole('textbox', { name: 'Edit' })
  await minutes.press('Control+Home')
  await minutes.press('End')
  await minutes.pressSequentially(' by all')
  const arrival = (words: string) =>
    until('the words in the cloud', async () => {
      const [row] = await backend.database.query<{ content: string }>('select content from meeting_documents')
      return row?.content.includes(words)
    })
  await arrival('by all')
  await backend.database.query("update meeting_documents set content = replace(content, '[ ]', '[x]')")
  await until('the tick', async () => (await minutes.inputValue()).includes('[x]'))
  await minutes.press('Control+Home')
  await minutes.press('End')
  await minutes.pressSequentially(' of us')
  expect(await minutes.inputValue()).toBe('Agreed by all of us\n- [x] call')
  await arrival('of us')
  await backend.database.query('delete from meeting_documents')
  await minutes.waitFor({ state: 'detached' })

  const code = new URL(link).searchParams.get('code') ?? ''
  const log = readFileSync(join(program.dataFolder, 'logs/main.log'), 'utf8')
  for (const secret of [code, 'eyJ', 'refresh_token']) expect(log).not.toContain(secret)
  expect(readdirSync(program.dataFolder)).toContain('cloud-sync.token')

  await button('Settings').click()
  await main.getByRole('tab', { name: 'Cloud' }).click()
  await button('Sign out').click()
  await main.getByText(/stay where they are. Sign in again to see the account's records/).waitFor()
  await button('Google').waitFor()
  expect(readdirSync(program.dataFolder)).not.toContain('cloud-sync.token')
})

test('who was signed out by the server reads why the records are gone, and where to get them back', async () => {
  backend.accounts.accessSeconds = 1
  await signIn(program, backend, file('opened'))
  await main.getByText('Signed in as ann@example.com').waitFor()
  await main.locator('nav').getByRole('button', { name: 'Records' }).click()
  await main.getByText('Said on the phone').first().waitFor()
  await backend.accounts.endSessions('ann@example.com')
  await until('the refusal', () => main.evaluate('desktopApi.cloudSync.pullAll().then(({ success }) => !success)'))
  await main.getByText("Sign in again to see the account's records").waitFor()
  await button('Sign in').click()
  await button('Google').waitFor()
})
