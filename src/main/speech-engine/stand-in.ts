import { isModelOnDisk } from './speech-models.ts'

/** The engine's name for the model that comes with the program. */
const STAND_IN_MODEL = 'built-in'
/** The model of the catalogue that it is: nobody needs to download that one. */
export const BUILT_IN_SIZE = 'base'

/** The model to hear with, as long as the chosen one isn't downloaded. */
export const standInFor = (modelId: string, isThere: boolean) =>
  isThere && !isModelOnDisk(modelId) ? STAND_IN_MODEL : modelId
