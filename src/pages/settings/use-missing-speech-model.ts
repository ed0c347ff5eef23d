import { useEffect, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useSpeechEngine } from './use-speech-engine.ts'

/** The speech model that dictation is set to use, while it isn't downloaded; and what can fetch it, if there is that. */
export function useMissingSpeechModel() {
  const engine = useSpeechEngine()
  const [chosen, setChosen] = useState('')
  const [isLocal, setIsLocal] = useState(false)
  useEffect(() => {
    whenAnswered(desktopApi.stt.getActiveModel(), setChosen)
    whenAnswered(desktopApi.stt.getActiveProvider(), (provider) => setIsLocal(provider === 'local'))
  }, [])
  const model = engine.models.find(({ id }) => id === chosen)
  const lacksEngine = isLocal && engine.isMissing
  return { engine, lacksEngine, model: isLocal && !lacksEngine && model?.downloaded === false ? model : undefined }
}
