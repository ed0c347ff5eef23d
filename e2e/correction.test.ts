import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AccessibleDesktop } from './support/accessible-desktop.ts'
import { type Display, until } from './support/display.ts'
import type { Program } from './support/program.ts'
import { startTyping, type Typing } from './support/typing.ts'

const LONGEST_WAIT_FOR_CORRECTION_MS = 1000
/** Its title says what is in its field, with a line for each blank. */
const PAGE = `<title>Letter</title><textarea autofocus></textarea><input type=password><input name=username><script>
document.querySelector('textarea').oninput = ({ target }) => { document.title = 'Letter:' + target.value.replaceAll(' ', '_') }
</script>`
let typing: Typing
let display: Display
let desktop: AccessibleDesktop
let program: Program

beforeAll(async () => {
  typing = await startTyping({ language: 'ko' })
  ;({ display, desktop, program } = typing)
})
afterAll(async () => {
  await typing?.stop()
})

const fieldText = async () => {
  const title = await display.run('xdotool', 'getactivewindow', 'getwindowname')
  return title.replace(/^Letter:?/, '').replaceAll('_', ' ')
}
const reads = (text: string) => until(`"${text}"`, async () => (await fieldText()) === text)
const corrections = () => program.output().split(/오타 교정 \d+건/).length - 1

test('an editor gets the Korean that was meant, a terminal keeps what was typed', async () => {
  await desktop.openEditor()
  await display.type('dkssud ')
  await until('the correction', () => corrections() === 1)
  await display.press('ctrl+a', 'ctrl+c')
  await until('the copied text', async () => (await display.copied()) === '안녕')

  await desktop.open('Shell', 'xterm', '-T', 'Shell', '-e', 'cat')
  await display.type('dkssud ')
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(corrections()).toBe(1)
})

test('in a browser words put back, selections, passwords and user names are left alone', async () => {
  await desktop.openPage('Letter', PAGE)
  const before = program.output().length
  // A new window's field can be read some time after the window is there.
  await until('a readable field', async () => {
    await display.press('End')
    await pause(500)
    return /입력 스냅샷: .*edit=true .*app=chrom/i.test(program.output().slice(before))
  })
  await display.type('dl ghldmlsms dhsmf dlTdjdy')
  await reads('이 회의는 오늘 있어요')

  await display.press('ctrl+a', 'Delete')
  const typedAt = program.output().length
  await display.type('rkskek ')
  await reads('가나다 ')
  const isRead = /오타 교정 1건[\s\S]*입력 스냅샷: .* len=4 /
  await until('the corrected text to be read', () => isRead.test(program.output().slice(typedAt)))
  await display.press(...Array(4).fill('BackSpace'))
  await display.type('rkskek ')
  await until('the word to be remembered', () => program.output().includes('사용자가 되돌림'))
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(await fieldText()).toBe('rkskek ')

  // In one go: a pause would have the word corrected before it is selected.
  await display.run('xdotool', 'type', '--delay', '10', '--args', '1', 'dkssud', 'key', 'shift+Home')
  await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
  expect(await fieldText()).toBe('rkskek dkssud')

  const done = corrections()
  for (const _field of ['password', 'user name']) {
    await display.press('Tab')
    await display.type('dkssud ')
    await pause(LONGEST_WAIT_FOR_CORRECTION_MS)
    expect(corrections()).toBe(done)
  }
})
