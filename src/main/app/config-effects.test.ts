import { expect, test, vi } from 'vitest'
import type { ConfigChangedEvent } from '../../shared/settings/config.ts'
import { ConfigEffects } from './config-effects.ts'

const change = (key: string, value: unknown, previousValue: unknown) =>
  ({ key, value, previousValue }) as ConfigChangedEvent

test('runs the effects of a changed key until it is disposed', () => {
  const listeners = new Set<(event: ConfigChangedEvent) => void>()
  const onError = vi.fn()
  const effects = new ConfigEffects({
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    onError,
  })
  const publish = (event: ConfigChangedEvent) => {
    for (const listener of listeners) listener(event)
  }
  const failure = new Error('no popup')
  const effect = vi.fn()
  effects.register('theme', () => {
    throw failure
  })
  effects.register('theme', effect)
  const unregister = effects.register('language', effect)
  effects.start()
  effects.start()

  publish(change('theme', 'dark', 'auto'))
  expect(effect.mock.calls).toEqual([['dark', 'auto']])
  expect(onError.mock.calls).toEqual([['theme', failure]])

  publish(change('theme', 'dark', 'dark'))
  publish(change('theme', Number.NaN, Number.NaN))
  publish(change('other', 1, 2))
  unregister()
  publish(change('language', 'en', 'ko'))
  expect(effect).toHaveBeenCalledTimes(1)

  const list: string[] = []
  publish(change('theme', list, list))
  publish(change('theme', 0, -0))
  expect(effect).toHaveBeenCalledTimes(3)

  effects.dispose()
  publish(change('theme', 'light', 'dark'))
  expect(effect).toHaveBeenCalledTimes(3)
})
