import { useCallback } from 'react'
import type { KeyBinding } from '../../shared/keys/binding.ts'
import {
  type BindingPlatform,
  type BindingSegment,
  formatBindingSegments,
  joinBindingSegments,
} from '../../shared/keys/display.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useKeySigns } from './key-signs.ts'

export function getPlatform(): BindingPlatform {
  const platform = window.desktopApi?.platform
  if (platform === 'darwin' || platform === 'win32' || platform === 'linux') return platform
  return /mac/i.test(navigator.platform) ? 'darwin' : 'win32'
}

export function useSegmentText(): (segment: BindingSegment) => string {
  const { t } = useI18n()
  return useCallback(({ i18nKey, label }) => (i18nKey ? t(i18nKey) : label), [t])
}

/** A binding as one text, for sentences and accessible names. */
export function useBindingLabel(): (binding: KeyBinding) => string {
  const textOf = useSegmentText()
  const signs = useKeySigns()
  return (binding) => {
    const platform = getPlatform()
    return joinBindingSegments(formatBindingSegments(binding, platform, signs).map(textOf), platform)
  }
}
