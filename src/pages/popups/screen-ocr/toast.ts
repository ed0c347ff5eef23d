import { element } from '../page.ts'

const TOAST_MS = 1400

const toast = element('toast')
let timer: ReturnType<typeof setTimeout> | undefined

export function showToast(text: string, isError = false): void {
  clearTimeout(timer)
  toast.textContent = text
  toast.classList.toggle('is-error', isError)
  toast.hidden = false
  timer = setTimeout(hideToast, TOAST_MS)
}

export function hideToast(): void {
  clearTimeout(timer)
  toast.hidden = true
}
