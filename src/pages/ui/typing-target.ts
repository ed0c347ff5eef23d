/** Whether keys pressed on this element are text that the user types. */
export function isTypingTarget(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && target.matches(':read-write, select')
}

interface ComposingKeyEvent {
  keyCode?: number
  nativeEvent?: { isComposing?: boolean; keyCode?: number }
}

/** Enter ends a Hangul syllable first, and arrows choose among kanji: handlers leave such keys alone. */
export function isImeComposingEvent(event: ComposingKeyEvent): boolean {
  return event.nativeEvent?.isComposing === true || (event.keyCode ?? event.nativeEvent?.keyCode) === 229
}
