import { useEffect, useState } from 'react'
import type { WhisperModelInfo } from '../../shared/speech/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useSpeechEngine } from './use-speech-engine.ts'

/** Whether it makes fewer mistakes than the one that comes with the program. */
export const isImprovement = ({ id }: WhisperModelInfo) => id !== 'tiny' && id !== 'base'

/** The speech model that dictation is set to use, while the one that comes with the program listens in its place. */
export function useBetterSpeechModel() {
  const engine = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  const [isLocal, setIsLocal] = useState(false)
  const [hears, setHears] = useState(false)
  useEffect(() => {
    whenAnswered(desktopApi.stt.getActiveModel(), setChosen)
    whenAnswered(desktopApi.stt.getActiveProvider(), (provider) => setIsLocal(provider === 'local'))
    whenAnswered(desktopApi.stt.hearsWithoutModel(), setHears)
  }, [])
  const better = engine.models.find((model) => model.id === chosen && !model.downloaded && isImprovement(model))
  return { engine, better: isLocal && hears ? better : undefined }
}
