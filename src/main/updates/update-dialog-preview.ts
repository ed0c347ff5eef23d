import { createDialogPrompter } from './update-prompter.ts'

const UPDATE_DIALOG_PREVIEW_ARG = '--preview-update-dialogs'
const PREVIEW_VERSION = '99.0.0-preview'

export function isUpdateDialogPreviewRequested(args: readonly string[] = process.argv): boolean {
  return args.includes(UPDATE_DIALOG_PREVIEW_ARG)
}

/** Shows every update dialog once; the answers change nothing. */
export async function runUpdateDialogPreview(): Promise<void> {
  const prompter = createDialogPrompter()
  await prompter.askConsent(PREVIEW_VERSION, undefined, false)
  await prompter.askConsent(PREVIEW_VERSION, undefined, true)
  await prompter.askRestart(PREVIEW_VERSION, false)
  await prompter.askRestart(PREVIEW_VERSION, true)
}
