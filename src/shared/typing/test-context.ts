import type { TypedContext } from './typed-context.ts'

/** For tests: the reading of a field whose user pauses at the end of its text. */
export function typedContext(prefix: string, rest: Partial<TypedContext> = {}): TypedContext {
  return {
    prefix,
    fullText: prefix,
    caretOffset: prefix.length,
    anchor: null,
    anchorKind: null,
    isPassword: false,
    isEditable: true,
    isComposing: false,
    hasSelection: false,
    available: true,
    appName: 'mousepad',
    windowTitle: null,
    windowHandle: 1,
    idleMs: 0,
    capturedAt: Date.now(),
    inputRevision: 1,
    typedKeys: 1,
    editedSinceFocus: true,
    typedRecently: true,
    ...rest,
  }
}
