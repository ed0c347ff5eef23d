/** Runs on the Windows machine: `node insert.ts METHOD TEXT...` writes the texts into the focused field. */
import '../../../desktop-stand-in/register.ts'

const { keepClipboardIn } = await import('../../../desktop-stand-in/clipboard.ts')
const { WindowsClipboard } = await import('./clipboard.ts')
keepClipboardIn(new WindowsClipboard())
const { TextInsertService } = await import('../../../src/main/insertion/text-insert-service.ts')
const service = new TextInsertService()
await service.warmUp()
const [, , method, ...texts] = process.argv
for (const text of texts) {
  const failed = (thrown: unknown) => `failed: ${thrown}`
  const answer = await service.insertText(text, method as 'clipboard').then((result) => result.method, failed)
  console.log(`inserted by ${answer}`)
}
process.exit(0)
