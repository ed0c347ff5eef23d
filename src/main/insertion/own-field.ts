import { BrowserWindow } from 'electron'
import type { TextAround } from '../../shared/dictation/joined-text.ts'
import { withTimeLimit } from '../system/time-limit.ts'

/** What has the focus in a window of our own. The text in a password stays out. */
interface OwnField extends TextAround {
  takesText: boolean
  isPassword: boolean
  /** Null when the page is too busy to tell. */
  hasSelection: boolean | null
}

const UNKNOWN: OwnField = { takesText: true, isPassword: false, hasSelection: null, before: '', after: '' }
const PATIENCE_MS = 250

/** Our pages can be asked themselves. They may have been open before the system's interface for it was. */
const DESCRIBE_FIELD = `(({ activeElement: field }) => {
  const isPassword = field?.type === 'password'
  const isShort = field?.matches('input:not([type=button], [type=checkbox], [type=radio], [type=range], [type=file])') === true
  const isText = isShort || field?.matches('textarea') === true
  const takesText = field?.isContentEditable === true || (isText && !field.readOnly)
  const hasSelection = !isPassword && String(getSelection()) !== ''
  const text = isText && !isPassword ? field.value : ''
  const [start, end] = [field?.selectionStart ?? 0, field?.selectionEnd ?? text.length]
  const around = { before: text.slice(0, start), selected: text.slice(start, end), after: text.slice(end) }
  return { takesText, isPassword, hasSelection, ...around, isShort: isShort && !isPassword }
})(document)`

/** Null while another program has the focus. */
export async function readOwnField(): Promise<OwnField | null> {
  const own = BrowserWindow.getFocusedWindow()
  if (!own) return null
  const unknown = () => UNKNOWN
  return withTimeLimit(own.webContents.executeJavaScript(DESCRIBE_FIELD), PATIENCE_MS, unknown).catch(unknown)
}
