const isMac = globalThis.window?.desktopApi?.platform === 'darwin'

/** Texts name the shortcuts of single keys as Windows and Linux have them, such as "Ctrl+V". */
export function withOwnShortcuts(text: string, onMac = isMac): string {
  return onMac ? text.replace(/\b(?:Ctrl|Strg)[+ ](?=[A-Z\d]\b)/g, '⌘') : text
}
