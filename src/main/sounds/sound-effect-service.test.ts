import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { getSoundPath } from '../system/paths.ts'
import { SoundEffectService } from './sound-effect-service.ts'

test('plays what is there, follows the setting, and skips the rest', () => {
  initInMemoryConfig()
  const played: string[] = []
  const service = new SoundEffectService(undefined, {
    resolvePath: (name) => name,
    load(name) {
      if (name === 'recording-stop.wav') throw new Error('unreadable')
      return existsSync(getSoundPath(name)) ? new Uint8Array(1) : undefined
    },
    play: (name) => played.push(name),
  })
  service.initialize()
  for (const sound of ['recording-start', 'chime', 'cancel'] as const) service.play(sound)
  expect(played).toEqual(['recording-start.wav', 'error.wav'])
  configSet('soundEnabled', false)
  service.play('error')
  configSet('soundEnabled', true)
  service.play('error')
  expect(played).toHaveLength(3)
  service.dispose()
})
