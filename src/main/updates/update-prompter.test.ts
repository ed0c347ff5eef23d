import { beforeEach, expect, test } from 'vitest'
import { callsOf, resetDesktop, surroundings } from '../../../desktop-stand-in/steering.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { isUpdateDialogPreviewRequested, runUpdateDialogPreview } from './update-dialog-preview.ts'
import { createDialogPrompter } from './update-prompter.ts'

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig({ language: 'en' })
})

test('a dialog that is closed downloads nothing, and only an optional restart can be put off', async () => {
  const { askConsent, askRestart } = createDialogPrompter()
  expect(await askConsent('2.0.0', 'Faster.', true)).toBe('later')
  expect(await askConsent('2.0.0', ['no text'], false)).toBe('later')
  expect(await askRestart('2.0.0', false)).toBe('later')
  expect(await askRestart('2.0.0', true)).toBe('restart')
  const messages = callsOf('dialog.showMessageBox').map(([options]) => (options as { message: string }).message)
  expect(messages[0]).toMatch(/v2\.0\.0.*\n\n.*\n\nRelease notes\nFaster\.$/)
  expect(messages[1]).not.toContain('Release notes')
  surroundings.messageBoxAnswer = { response: 2, checkboxChecked: false }
  expect(await askConsent('2.0.0', undefined, false)).toBe('skip')
})

test('the preview shows each dialog once', async () => {
  expect(isUpdateDialogPreviewRequested(['program', '--preview-update-dialogs=1'])).toBe(false)
  expect(isUpdateDialogPreviewRequested(['program', '--preview-update-dialogs'])).toBe(true)
  await runUpdateDialogPreview()
  const titles = callsOf('dialog.showMessageBox').map(([options]) => (options as { title: string }).title)
  expect(titles).toEqual(['Software Update', 'Required Update', 'Update Ready', 'Required Update'])
})
