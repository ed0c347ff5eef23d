import { ErrorCode, VyraError } from '../../shared/errors.ts'

/** Of a component that couldn't be fetched or unpacked. */
export const runtimeFailure = (message: string) =>
  new VyraError(ErrorCode.STTSidecarSpawnFailed, message).because('error.download')
