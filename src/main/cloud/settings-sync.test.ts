import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { closeCurrent, getDatabase, openForUser } from '../data/database.ts'
import { meetingMemos } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getDictationTemplateService } from '../dictation-templates/dictation-template-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { updateMemo } from '../meetings/meeting-memos.ts'
import { getMeetingDocTemplateService } from '../meetings/model-work/meeting-doc-template-service.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { readRows } from './adapters/local-rows.ts'
import { takeOverEarlierRows } from './earlier-versions.ts'
import { enqueueChange } from './outbox.ts'
import { syncedAccountPerTest } from './testing/synced-account.ts'

const DAY = 86_400_000

dataFolderPerTest()
const account = syncedAccountPerTest()
const { elsewhere } = account

test('the active instruction follows as soon as the server knows it', async () => {
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  configSet('activeInstructionId', id)
  enqueueChange('user_settings', 'self', 'upsert')
  // The instruction can't be sent for now.
  account.backend.fault = ({ path, method }) =>
    method === 'POST' && path.endsWith('/custom_instructions') ? { status: 500 } : undefined
  await account.engine.flush()
  account.backend.fault = undefined
  await account.engine.pull()
  expect(configGet('activeInstructionId')).toBe(id)
  account.clockOffset = DAY
  await account.engine.flush()
  await account.engine.flush()
  expect(await elsewhere('select active_instruction_id as id from user_settings')).toEqual([{ id }])
  await elsewhere('update user_settings set active_instruction_id = null')
  await account.engine.pull()
  expect(configGet('activeInstructionId')).toBe('')
})

test('a command that is chosen on one device is followed on the others, until another way of polishing is', async () => {
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  await account.engine.runFullSync()
  const followed = async (change: string) => {
    await elsewhere(`update user_settings set ${change}, revision = revision + 1`)
    await account.engine.pull()
    return [configGet('defaultLLMAction'), configGet('activeInstructionId')]
  }
  expect(await followed(`active_instruction_id = '${id}'`)).toEqual(['custom', id])
  expect(await followed('active_instruction_id = null')).toEqual(['refine', ''])
  expect(await followed(`active_instruction_id = '${id}'`)).toEqual(['custom', id])
  configSet('defaultLLMAction', 'summarize')
  enqueueChange('user_settings', 'self', 'upsert')
  await account.engine.flush()
  expect(await elsewhere('select active_instruction_id as id from user_settings')).toEqual([{ id: null }])
})

test('of two devices that are new to an account, neither sends what nobody chose', async () => {
  await elsewhere('delete from user_settings')
  getDatabase().$client.exec("DELETE FROM sync_state WHERE key IN ('settings:agreed', 'backfill:v1')")
  // The other one is first, between this one's look and its sending.
  account.backend.fault = ({ method, path }) =>
    method === 'POST' && path.endsWith('/user_settings') ? { status: 503 } : undefined
  await account.engine.runFullSync()
  account.backend.fault = undefined
  await elsewhere(`insert into user_settings (user_id, theme_mode) values ('${account.userId}', 'dark')`)
  account.clockOffset = DAY
  await account.engine.runFullSync()
  expect(configGet('theme')).toBe('dark')
})

test('a setting that is changed here reverts none that another device changed', async () => {
  configSet('theme', 'light')
  enqueueChange('user_settings', 'self', 'upsert')
  await account.engine.runFullSync()
  await elsewhere("update user_settings set theme_mode = 'dark', revision = revision + 1")
  configSet('language', 'en')
  enqueueChange('user_settings', 'self', 'upsert')
  await account.engine.flush()
  expect(await elsewhere('select locale, theme_mode from user_settings')).toEqual([
    { locale: 'en', theme_mode: 'dark' },
  ])
  await account.engine.pull()
  expect(configGet('theme')).toBe('dark')
})

test('a command that another device deleted is chosen no more', async () => {
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  await account.engine.flush()
  configSet('activeInstructionId', `builtin-formal,${id}`)
  await elsewhere('delete from custom_instructions')
  await account.engine.pull()
  expect(configGet('activeInstructionId')).toBe('builtin-formal')
})

test('commands, forms and notes keep the lines that two devices change apart, also after an update', async () => {
  const [text, changed, other] = ['first\nsecond', 'FIRST\nsecond', 'first\nSECOND']
  const [commands, forms] = [getCustomInstructionService(), getDictationTemplateService()]
  const command = commands.create({ name: 'Mail', description: '', prompt: text }).id
  const form = forms.create({ name: 'Visit', description: '', fields: [], outputFormat: text }).id
  const [meetingId, note] = [randomUUID(), randomUUID()]
  await elsewhere(`insert into meetings (id, user_id, status, started_at)
    values ('${meetingId}', '${account.userId}', 'completed', now())`)
  await elsewhere(`insert into meeting_memos (id, user_id, meeting_id, content)
    values ('${note}', '${account.userId}', '${meetingId}', '${text}')`)
  await account.engine.runFullSync()
  // Earlier versions noted the lines of no other texts than minutes and transcripts.
  getDatabase().$client.exec(`DELETE FROM sync_state WHERE key LIKE 'lines:%';
    UPDATE sync_state SET value = 'yes' WHERE key = 'has lines'`)
  closeCurrent()
  openForUser(account.userId)
  await takeOverEarlierRows()

  commands.update(command, { prompt: changed })
  forms.update({ id: form, outputFormat: changed })
  updateMemo(note, changed)
  await elsewhere(`update custom_instructions set prompt = '${other}' where id = '${command}'`)
  await elsewhere(`update user_templates set output_format = '${other}'`)
  await elsewhere(`update meeting_memos set content = '${other}'`)
  await account.engine.runFullSync()
  const joined = 'FIRST\nSECOND'
  expect([commands.getById(command)?.prompt, forms.getById(form)?.outputFormat]).toEqual([joined, joined])
  expect(readRows(meetingMemos, [note])).toMatchObject([{ content: joined }])
  expect(
    await elsewhere(`select prompt as text from custom_instructions where id = '${command}'
      union all select output_format from user_templates union all select content from meeting_memos`),
  ).toEqual([{ text: joined }, { text: joined }, { text: joined }])
})

test('templates and edited presets go to the server and come back as they are there', async () => {
  const fields = [{ id: 'who', name: 'Who', label: 'Who', promptText: 'Who?', required: true, maxDurationSec: 30 }]
  const form = getDictationTemplateService().create({ name: 'Visit', description: '', fields, outputFormat: '{{who}}' })
  getMeetingDocTemplateService().create({ name: 'Protocol', description: '', systemPrompt: 'Briefly' })
  getCustomInstructionService().update('builtin-translate', { prompt: 'Into {{targetLanguage}}, politely' })
  await account.engine.flush()
  expect(await elsewhere('select name, template_kind as kind from user_templates order by name')).toEqual([
    { name: 'Protocol', kind: 'meeting_document' },
    { name: 'Visit', kind: 'dictation' },
  ])
  const [preset] = await elsewhere<{ prompt: string }>('select prompt from custom_instructions')
  expect(preset?.prompt).toMatch(/^Into English.?, politely$/)
  const { pulled, errors } = await account.engine.pull()
  expect([pulled, errors]).toEqual([0, []])
  await elsewhere("update custom_instructions set prompt = replace(prompt, 'politely', 'briefly')")
  await account.engine.pull()
  expect(getCustomInstructionService().getById('builtin-translate')?.prompt).toBe('Into {{targetLanguage}}, briefly')

  await elsewhere("update user_templates set name = 'Call' where name = 'Visit'")
  await elsewhere("delete from user_templates where name = 'Protocol'")
  await elsewhere('delete from custom_instructions')
  await account.engine.pull()
  expect(getDictationTemplateService().getById(form.id)).toMatchObject({ name: 'Call', fields })
  expect(
    getMeetingDocTemplateService()
      .getAll()
      .filter(({ isBuiltin }) => !isBuiltin),
  ).toEqual([])
  expect(getCustomInstructionService().getById('builtin-translate')?.prompt).toContain('자연스럽고')
})
