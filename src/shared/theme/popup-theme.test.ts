import { describe, expect, test } from 'vitest'
import { THEME_KEYS } from './palettes.ts'
import { buildPopupThemeCss, getPopupThemeVars, resolvePopupThemeKey } from './popup-theme.ts'

describe('popup theme', () => {
  test.each([
    ['nord', false, 'nord'],
    ['auto', true, 'dark'],
    ['auto', false, 'light'],
    ['system', false, 'light'],
    ['auto', undefined, 'dark'],
    ['', false, 'dark'],
    ['a theme of yesterday', false, 'dark'],
    [undefined, false, 'dark'],
  ] as const)('resolves %j with prefersDark %s to %s', (mode, prefersDark, expected) => {
    expect(resolvePopupThemeKey(mode, prefersDark)).toBe(expected)
  })

  test('gives every theme the same complete set of variables', () => {
    const names = Object.keys(getPopupThemeVars('dark'))
    expect(names).toHaveLength(132)
    for (const theme of THEME_KEYS) {
      const variables = getPopupThemeVars(theme)
      expect(Object.keys(variables)).toEqual(names)
      expect(Object.values(variables).filter((value) => typeof value !== 'string' || value === '')).toEqual([])
    }
  })

  test('writes one root rule', () => {
    const lines = buildPopupThemeCss('dark').split('\n')
    expect(lines.slice(0, 2)).toEqual([':root {', '  --vy-bg-app: #0a0e1c;'])
    expect(lines.at(-1)).toBe('}')
    expect(lines).toHaveLength(134)
  })
})
