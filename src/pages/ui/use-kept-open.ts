import type { ModalProps } from '@mantine/core'
import { useState } from 'react'

/** For dialogs with fields: a click beside one closes it only as long as nothing was typed into it. */
export function useKeptOpen(): Pick<ModalProps, 'onInput' | 'closeOnClickOutside'> {
  const [isTyped, setIsTyped] = useState(false)
  return { onInput: () => setIsTyped(true), closeOnClickOutside: !isTyped }
}
