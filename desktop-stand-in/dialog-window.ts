import { readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { FileFilter, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import { app } from './app.ts'
import { display, openPage } from './chromium.ts'
import { type Answer, type Look, presentQuestion, type Question } from './dialog-page.ts'
import { screen } from './screen.ts'

const WIDTH = 520
const isKorean = () => app.getLocale().startsWith('ko')
const texts = () =>
  isKorean()
    ? {
        save: '저장',
        open: '열기',
        cancel: '취소',
        missing: '이 파일을 찾을 수 없습니다.',
        noFolder: '이 폴더를 찾을 수 없습니다.',
        isFolder: '폴더입니다. 파일 이름을 입력하세요.',
        exists: '같은 이름의 파일이 있습니다. 바꾸려면 다시 누르세요.',
      }
    : {
        save: 'Save',
        open: 'Open',
        cancel: 'Cancel',
        missing: 'There is no such file.',
        noFolder: 'There is no such folder.',
        isFolder: 'This is a folder. Add a file name.',
        exists: 'This file exists. Press again to replace it.',
      }

/**
 * The dialogs that the system around a program has elsewhere, in windows of their own.
 * Nothing means that the person closed the dialog, or that the program ended.
 */
async function ask(question: Question, look?: (path: string, isChosen: boolean) => Look): Promise<Answer | undefined> {
  const { page, window } = await openPage()
  const closed = new Promise<undefined>((end) => page.once('close', () => end(undefined)))
  try {
    if (look) await page.exposeFunction('look', look)
    await page.goto(pathToFileURL(join(import.meta.dirname, 'dialog.html')).href)
    const answer = page.evaluate(presentQuestion, question).catch(() => undefined)
    if (window && display) {
      const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
      const place = (height: number) =>
        display?.placeWindow(window, {
          x: workArea.x + (workArea.width - WIDTH) / 2,
          y: workArea.y + (workArea.height - height) / 3,
          width: WIDTH,
          height,
        })
      place(300)
      // Its fields stand ready before keys can reach them.
      await page.evaluate(() => document.title)
      display.showWindow(window, { isActivated: true, isFree: false })
      display.keepAbove(window, true)
      place(await page.evaluate(() => document.forms[0]?.offsetHeight ?? 300))
      display.focusWindow(window)
    }
    return await Promise.race([answer, closed])
  } finally {
    await page.close().catch(() => {})
  }
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
const fullPath = (typed: string) => resolve(homedir(), typed.replace(/^~(?=\/|$)/, homedir()))

/** Shows folders, and the files of the kinds that are asked for. */
function list(path: string, filters: FileFilter[] = []): Look {
  const folder = isFolder(path) ? path : resolve(path, '..')
  const endings = filters.flatMap(({ extensions }) => extensions).map((extension) => `.${extension.toLowerCase()}`)
  const isWanted = (name: string) =>
    endings.length === 0 || endings.includes('.*') || endings.some((ending) => name.toLowerCase().endsWith(ending))
  const names: string[] = []
  try {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.name.startsWith('.')) continue
      if (isFolder(join(folder, entry.name))) names.push(`${entry.name}/`)
      else if (isWanted(entry.name)) names.push(entry.name)
    }
  } catch {
    // A folder that may not be read looks empty.
  }
  return { folder: folder === '/' ? folder : `${folder}/`, names: names.sort() }
}

async function askForFile(
  options: SaveDialogOptions | OpenDialogOptions,
  label: string,
  problemOf: (path: string) => string | undefined,
): Promise<string | undefined> {
  const { title = '', message = '', defaultPath = '', buttonLabel = label, filters } = options
  const wanted = fullPath(defaultPath)
  // Not every machine has the folder for documents that programs propose.
  const proposal = isFolder(dirname(wanted)) ? wanted : join(homedir(), basename(wanted))
  const question = {
    title,
    message: message || title || label,
    detail: '',
    buttons: [texts().cancel, buttonLabel],
    cancelId: 0,
    defaultId: 1,
    checkbox: '',
    isChecked: false,
    path: isFolder(proposal) && proposal !== '/' ? `${proposal}/` : proposal,
  }
  const answer = await ask(question, (typed, isChosen) => {
    const path = fullPath(typed)
    return { ...list(path, filters), problem: isChosen ? problemOf(path) : undefined }
  })
  return answer?.button === 1 ? fullPath(answer.path) : undefined
}

export async function showMessage(options: MessageBoxOptions, wayOut: number): Promise<Electron.MessageBoxReturnValue> {
  const { title = '', message, detail = '', buttons = [], defaultId = 0 } = options
  const { checkboxLabel: checkbox = '', checkboxChecked: isChecked = false } = options
  const named = buttons.length > 0 ? buttons : ['OK']
  const answer = await ask({ title, message, detail, buttons: named, defaultId, cancelId: wayOut, checkbox, isChecked })
  return { response: answer?.button ?? wayOut, checkboxChecked: answer?.isChecked ?? isChecked }
}

export async function askForExisting(options: OpenDialogOptions): Promise<Electron.OpenDialogReturnValue> {
  const wantsFolder = options.properties?.includes('openDirectory') ?? false
  const path = await askForFile(options, texts().open, (chosen) => {
    if (wantsFolder) return isFolder(chosen) ? undefined : texts().noFolder
    if (isFolder(chosen)) return texts().isFolder
    return statSync(chosen, { throwIfNoEntry: false }) ? undefined : texts().missing
  })
  return { canceled: path === undefined, filePaths: path === undefined ? [] : [path] }
}

export async function askForNew(options: SaveDialogOptions): Promise<Electron.SaveDialogReturnValue> {
  let warnedOf = ''
  const path = await askForFile(options, texts().save, (chosen) => {
    if (isFolder(chosen)) return texts().isFolder
    if (!isFolder(resolve(chosen, '..'))) return texts().noFolder
    if (chosen === warnedOf || !statSync(chosen, { throwIfNoEntry: false })) return undefined
    warnedOf = chosen
    return texts().exists
  })
  return { canceled: path === undefined, filePath: path ?? '' }
}
