/** The engine of a development run, which tests steer by the file that SPEECH_ENGINE_SCRIPT names. */
import { steerBy } from './steering.ts'

if (process.env.SPEECH_ENGINE_SCRIPT) steerBy(await import('./script.ts'), await import('./scripted.ts'))
await import('./main.ts')
