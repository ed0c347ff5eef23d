import { AssemblyAIDriver } from './assemblyai-driver.ts'
import { DeepgramDriver } from './deepgram-driver.ts'
import type { STTDriver } from './driver.ts'
import { GoogleDriver } from './google-driver.ts'
import { CustomDriver, GroqDriver, OpenAIDriver } from './openai-compatible-drivers.ts'
import { VyraCloudDriver } from './vyra-cloud-driver.ts'

export function createCloudDrivers(): STTDriver[] {
  return [
    new VyraCloudDriver(),
    new OpenAIDriver(),
    new GroqDriver(),
    new DeepgramDriver(),
    new AssemblyAIDriver(),
    new GoogleDriver(),
    new CustomDriver(),
  ]
}
