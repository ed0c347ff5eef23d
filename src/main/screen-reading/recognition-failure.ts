import { ErrorCode, VyraError } from '../../shared/errors.ts'

export const recognitionFailure = (message: string) => new VyraError(ErrorCode.ScreenOcrRecognitionFailed, message)
