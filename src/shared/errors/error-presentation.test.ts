import { expect, test } from 'vitest'
import {
  FORCE_RESTART,
  OPEN_AUDIO_SETTINGS,
  OPEN_STT_SETTINGS,
  type PresentationInput,
  presentError,
} from './error-presentation.ts'

test.each<[PresentationInput, string, string | null, readonly unknown[]]>([
  [{ context: 'zared', code: '101' }, 'sttModelMissing', 'zared.error.modelMissing', [OPEN_STT_SETTINGS]],
  [{ context: 'zared', code: 103 }, 'sttEngine', 'zared.error.engine', []],
  [{ context: 'zared', code: 100 }, 'general', 'zared.error.engineMissing', []],
  [{ context: 'zared', code: 300, severity: 'warning' }, 'llmSkipped', 'zared.warning.llmSkipped', []],
  [{ context: 'zared', code: 300 }, 'general', 'error.modelServerOff', []],
  [{ context: 'zared', code: 402 }, 'audio', 'zared.error.micOpen', [OPEN_AUDIO_SETTINGS]],
  [{ context: 'zared', code: 412 }, 'audio', 'zared.error.micLost', []],
  [{ context: 'zared', code: 411 }, 'general', 'zared.error.micLost', []],
  [{ context: 'zared', code: 'abc' }, 'general', 'error.general', []],
  [{ context: 'zared', code: 1.5 }, 'general', 'error.general', []],
  [{ context: 'meetingStart', code: 771 }, 'collision', null, [FORCE_RESTART]],
  [{ context: 'meetingStart', code: 104 }, 'stt', null, [OPEN_STT_SETTINGS, FORCE_RESTART]],
  [{ context: 'meetingStart' }, 'general', null, [FORCE_RESTART]],
  [{ context: 'meetingProcessing', code: 101 }, 'processing', null, []],
])('%o is shown as %s', (input, category, messageKey, recoveries) => {
  expect(presentError(input)).toEqual({ category, messageKey, recoveries })
})
