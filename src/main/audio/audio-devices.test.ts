import { expect, test } from 'vitest'
import { listAudioDevices } from './audio-devices.ts'

const endpoint = (name: string, direction = 1) => ({
  InstanceId: `SWD\\MMDEVAPI\\{0.0.${direction}.00000000}.{${name}}`,
  FriendlyName: name,
})
const macItem = (name: string, inputs: number, isDefault = '') => ({
  _name: name,
  coreaudio_device_input: inputs,
  coreaudio_default_audio_input_device: isDefault,
})
const macReport = [
  { _items: [macItem('Speakers', 0), macItem('Desk', 2), macItem('Desk', 1), macItem('Head', 1, 'spaudio_yes')] },
]

test.each<[string, string, string | Error, [id: string, label: string, isDefault: boolean][]]>([
  [
    'several',
    'win32',
    JSON.stringify([{}, endpoint('Speakers', 0), endpoint('마이크'), endpoint('Line')]),
    [
      ['마이크', '마이크', false],
      ['Line', 'Line', false],
    ],
  ],
  ['a single', 'win32', JSON.stringify(endpoint('마이크')), [['마이크', '마이크', false]]],
  ['unreadable', 'win32', 'error', [['default', '기본 마이크 (Default)', true]]],
  ['failed', 'win32', new Error('timed out'), [['default', '기본 마이크 (Default)', true]]],
  [
    'several',
    'darwin',
    JSON.stringify({ SPAudioDataType: macReport }),
    [
      ['default', 'Desk', false],
      ['default', 'Head', true],
    ],
  ],
  ['failed', 'darwin', new Error('timed out'), []],
  ['no', 'linux', '', []],
])('%s devices on %s follow the system’s default', async (_, platform, output, expected) => {
  const query = async () => {
    if (output instanceof Error) throw output
    return output
  }
  const [first, ...others] = await listAudioDevices(platform, { windows: query, macos: query })
  expect(first).toEqual({ deviceId: 'default', label: '시스템 기본 마이크', isDefault: true })
  expect(others).toEqual(expected.map(([deviceId, label, isDefault]) => ({ deviceId, label, isDefault })))
})
