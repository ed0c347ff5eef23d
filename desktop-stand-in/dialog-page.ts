export interface Question {
  title: string
  message: string
  detail: string
  buttons: string[]
  /** Which button Enter presses, and which Escape. */
  defaultId: number
  cancelId: number
  checkbox: string
  isChecked: boolean
  /** The dialog asks for a file, and this is the first proposal. */
  path?: string
}

export interface Answer {
  button: number
  isChecked: boolean
  path: string
}

/** What the main process says about a path that the person chose or typed. */
export interface Look {
  /** The folder that is shown, ending in a slash, and what lies in it; folders end in one too. */
  folder: string
  names: string[]
  /** Why the path can't be taken. */
  problem?: string
}

/** Runs in the dialog's page. It is sent as text, so it uses nothing from outside itself. */
export function presentQuestion(question: Question): Promise<Answer> {
  const look = (globalThis as unknown as { look(path: string, isChosen: boolean): Promise<Look> }).look
  const find = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind
  const path = find<HTMLInputElement>('path')
  const entries = find('entries')
  const checkbox = Object.assign(document.createElement('input'), { type: 'checkbox', checked: question.isChecked })
  const isFile = question.path !== undefined

  const show = (id: string, text: string) => {
    find(id).textContent = text
    find(id).hidden = text === ''
  }
  document.title = question.title || question.message
  show('message', question.message)
  show('detail', question.detail)
  find('problem').hidden = !isFile
  if (question.checkbox) {
    const label = document.createElement('label')
    label.append(checkbox, ` ${question.checkbox}`)
    find('option').append(label)
  }
  path.hidden = entries.hidden = !isFile
  path.value = question.path ?? ''

  const browse = async (chosen: string) => {
    const { folder, names } = await look(chosen, false)
    const add = (name: string, target: string) => {
      const button = Object.assign(document.createElement('button'), { type: 'button', textContent: name })
      button.onclick = () => {
        const fileName = path.value.slice(path.value.lastIndexOf('/') + 1)
        path.value = target.endsWith('/') ? target + fileName : target
        if (target.endsWith('/')) void browse(target)
      }
      const item = document.createElement('li')
      item.append(button)
      entries.append(item)
    }
    entries.replaceChildren()
    if (folder !== '/') add('../', folder.replace(/[^/]+\/$/, ''))
    for (const name of names) add(name, folder + name)
  }
  if (isFile) void browse(path.value)

  return new Promise((resolve) => {
    const press = async (button: number) => {
      if (isFile && button !== question.cancelId) {
        const { problem } = await look(path.value, true)
        find('problem').textContent = problem ?? ''
        // A folder that was typed shows what lies in it.
        if (problem) return browse(path.value)
      }
      resolve({ button, isChecked: checkbox.checked, path: path.value })
    }
    for (const [index, label] of question.buttons.entries()) {
      const button = Object.assign(document.createElement('button'), { type: 'button', textContent: label })
      button.onclick = () => press(index)
      find('buttons').append(button)
      if (index === question.defaultId && !isFile) button.focus()
    }
    document.forms[0]?.addEventListener('submit', (event) => event.preventDefault())
    addEventListener('keydown', ({ key, target }) => {
      if (key === 'Escape') void press(question.cancelId)
      if (key === 'Enter' && target === path) void press(question.defaultId)
    })
    if (isFile) {
      path.focus()
      const name = path.value.lastIndexOf('/') + 1
      const extension = path.value.lastIndexOf('.')
      path.setSelectionRange(name, extension > name ? extension : path.value.length)
    }
  })
}
