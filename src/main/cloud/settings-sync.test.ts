import { expect, test } from 'vitest'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getDictationTemplateService } from '../dictation-templates/dictation-template-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { getMeetingDocTemplateService } from '../meetings/model-work/meeting-doc-template-service.ts'
import { configGet, configSet } from '../settings/config-service.ts'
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

test('a command that is chosen on one device takes no other way of polishing away, nor does that the command', async () => {
  const [poem, letter] = ['Poem', 'Letter'].map(
    (name) => getCustomInstructionService().create({ name, description: '', prompt: name }).id,
  )
  configSet('activeInstructionId', poem ?? '')
  configSet('defaultLLMAction', 'summarize')
  enqueueChange('user_settings', 'self', 'upsert')
  await account.engine.runFullSync()
  expect(await elsewhere('select active_instruction_id as id from user_settings')).toEqual([{ id: poem }])
  await elsewhere(`update user_settings set active_instruction_id = '${letter}', revision = revision + 1`)
  await account.engine.pull()
  expect([configGet('defaultLLMAction'), configGet('activeInstructionId')]).toEqual(['summarize', letter])
})

test('a setting that is changed here reverts none that another device changed', async () => {
  configSet('theme', 'light')
  enqueueChange('user_settings', 'self', 'upsert')
  await account.engine.runFullSync()
  await elsewhere("update user_settings set theme_mode = 'dark', revision = revision + 1")
  configSet('language', 'en')
  enqueueChange('user_settings', 'self', 'upsert', ['language'])
  await account.engine.flush()
  expect(await elsewhere('select locale, theme_mode from user_settings')).toEqual([
    { locale: 'en', theme_mode: 'dark' },
  ])
  await account.engine.pull()
  expect(configGet('theme')).toBe('dark')
})

test.each([
  ['at once', undefined],
  ['after a sending that failed', { status: 503 }],
])('a template goes to the server whole %s, with what another device has changed of it since', async (_, failure) => {
  const forms = getDictationTemplateService()
  const { id } = forms.create({ name: 'Visit', description: '', fields: [], outputFormat: 'old' })
  await account.engine.flush()
  forms.update({ id, outputFormat: 'mine' })
  if (failure) {
    account.backend.fault = ({ method }) => (method === 'POST' ? failure : undefined)
    await account.engine.flush()
    account.backend.fault = undefined
  }
  await elsewhere("update user_templates set name = 'Call', output_format = 'theirs'")
  const { changed, errors } = await account.engine.flush({ releaseParked: true })
  expect([changed, errors]).toEqual([['user_templates'], []])
  expect(forms.getById(id)).toMatchObject({ name: 'Call', outputFormat: 'mine' })
  expect(await elsewhere('select name, output_format from user_templates')).toEqual([
    { name: 'Call', output_format: 'mine' },
  ])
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
  expect(preset?.prompt).toBe('Into English, politely')
  const { pulled, errors } = await account.engine.pull()
  expect([pulled, errors]).toEqual([0, []])
  await elsewhere("update custom_instructions set prompt = replace(prompt, 'politely', 'briefly')")
  await account.engine.pull()
  expect(getCustomInstructionService().getById('builtin-translate')?.prompt).toBe('Into English, briefly')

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
