import { useEffect, useState } from 'react'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useSpeechEngine } from './use-speech-engine.ts'

/** Whether it makes fewer mistakes than the one that comes with the program. */
export const isImprovement = ({ id }: WhisperModelInfo) => id !== 'tiny' && id !== 'base'

/** The speech model that dictation is set to use, while it isn't downloaded; and what can fetch it, if there is that. */
export function useMissingSpeechModel() {
  const engine = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  const [isLocal, setIsLocal] = useState(false)
  const [hears, setHears] = useState<boolean>()
  useEffect(() => {
    whenAnswered(desktopApi.stt.getActiveModel(), setChosen)
    whenAnswered(desktopApi.stt.getActiveProvider(), (provider) => setIsLocal(provider === 'local'))
    whenAnswered(desktopApi.stt.hearsWithoutModel(), setHears)
  }, [])
  const model = engine.models.find(({ id }) => id === chosen)
  const lacksEngine = isLocal && engine.isMissing
  const missing = isLocal && !lacksEngine && hears !== undefined && model?.downloaded === false ? model : undefined
  return {
    engine,
    lacksEngine,
    /** Without it nothing is understood. */
    needed: hears ? undefined : missing,
    /** Makes fewer mistakes than the one that listens now. */
    better: hears && missing && isImprovement(missing) ? missing : undefined,
  }
}
