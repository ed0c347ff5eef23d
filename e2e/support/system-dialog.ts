import { type Display, until } from './display.ts'

/** Waits until a dialog of the system has the keyboard. */
export async function dialogOpens(display: Display, title: string): Promise<void> {
  await until(`the dialog "${title}"`, async () => (await focusedWindow(display)) === title)
}

/** Answers it by its default button. */
export const confirm = (display: Display, title: string) => answer(display, title, 'Return')

export const dismiss = (display: Display, title: string) => answer(display, title, 'Escape')

async function answer(display: Display, title: string, key: string): Promise<void> {
  await dialogOpens(display, title)
  await display.press(key)
  await until(`"${title}" to close`, async () => (await focusedWindow(display)) !== title)
}

export async function saveAs(display: Display, title: string, file: string): Promise<void> {
  await dialogOpens(display, title)
  await display.press('ctrl+a')
  await display.type(file)
  await display.press('Return')
}

/** None has it while one window closes for the next. */
const focusedWindow = (display: Display) => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '')
