export async function runUpdateDialogPreview(): Promise<void> {
  throw new Error('Updates are not available in this version')
}
