import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from 'electron'
import { reasonOfCode } from '../../shared/errors/code-reasons.ts'
import {
  causeOf,
  ErrorCode,
  type IPCFailure,
  type IPCResult,
  ipcError,
  ipcSuccess,
  type Reason,
  reasonOf,
  VyraError,
} from '../../shared/errors.ts'
import {
  type AnswerOf,
  type ArgumentOf,
  CHANNELS,
  type OneWayName,
  type PayloadOf,
  type RequestName,
} from '../../shared/ipc/contract.ts'
import { isTrustedIpcSender } from './trusted-sender.ts'

interface FailureAnswer<Argument> {
  code: number
  /** What the request tried, as in "Failed to get history"; the cause follows it after a colon. */
  message?: string | ((argument: Argument) => string)
  /** Whether a VyraError from the service keeps its own code and message. */
  keepsCode?: boolean
  /** Whether the kept error's details cross to the page as well. */
  keepsDetails?: boolean
}

/** What answers the requests that are held, by channel. */
let answers: Map<string, Parameters<typeof ipcMain.handle>[1]> | undefined
const services = Promise.withResolvers<void>()
const asked = Promise.withResolvers<void>()

/** Of a page that asked before the services were there. */
export const firstRequest = asked.promise

/** From now on a page may ask before the services are there that answer. */
export function holdRequests(): void {
  answers = new Map()
  for (const [channel, { kind }] of Object.entries(CHANNELS)) {
    if (kind !== 'request') continue
    ipcMain.handle(channel, async (event, argument) => {
      // It is answered before anything goes on that waits for it.
      setImmediate(asked.resolve)
      if (!answers?.has(channel)) await services.promise
      return answers?.get(channel)?.(event, argument)
    })
  }
}

export function answerHeldRequests(): void {
  services.resolve()
}

/**
 * Answers a request. The handler returns the bare answer, throws, or returns an `ipcError` for a
 * refusal of its own; whatever happens, the page gets an envelope. A frame that shows no page of the
 * program gets nothing done.
 */
export function handle<Name extends RequestName>(
  channel: Name,
  handler: (
    argument: ArgumentOf<Name>,
    event: IpcMainInvokeEvent,
  ) => AnswerOf<Name> | IPCFailure | Promise<AnswerOf<Name> | IPCFailure>,
  failure: FailureAnswer<ArgumentOf<Name>> = { code: ErrorCode.UnknownError },
): void {
  const answer = async (event: IpcMainInvokeEvent, argument: ArgumentOf<Name>): Promise<IPCResult<unknown>> => {
    if (!isTrustedIpcSender(event)) {
      return ipcError(ErrorCode.ConfigInvalidValue, `${channel.slice(channel.lastIndexOf(':') + 1)}: untrusted sender`)
    }
    try {
      const answer = await handler(argument, event)
      return isFailure(answer) ? answer : ipcSuccess(answer)
    } catch (thrown) {
      return failureEnvelope(thrown, argument, failure)
    }
  }
  if (answers) answers.set(channel, answer)
  else ipcMain.handle(channel, answer)
}

/** Listens to a one-way message; a listener that fails is the sender's business only through the log. */
export function listen<Name extends OneWayName>(
  channel: Name,
  listener: (payload: PayloadOf<Name>, event: IpcMainEvent) => void,
): () => void {
  const onMessage = (event: IpcMainEvent, payload: PayloadOf<Name>) => {
    if (isTrustedIpcSender(event)) listener(payload, event)
  }
  ipcMain.on(channel, onMessage)
  return () => ipcMain.removeListener(channel, onMessage)
}

function failureEnvelope<Argument>(thrown: unknown, argument: Argument, failure: FailureAnswer<Argument>): IPCFailure {
  if (failure.keepsCode && thrown instanceof VyraError) {
    return ipcError(thrown.code, thrown.message, failure.keepsDetails ? thrown.details : undefined, thrown.reason)
  }
  const { message } = failure
  let operation: string | undefined
  try {
    operation = typeof message === 'function' ? message(argument) : message
  } catch {
    // A malformed argument must not turn the answer into a rejection.
  }
  const text = operation ? `${operation}: ${causeOf(thrown)}` : causeOf(thrown)
  return ipcError(failure.code, text, undefined, reasonOf(thrown) ?? reasonUnlessTelling(failure.code))
}

/** Only a failure that says so itself may tell people that their record is gone, or blame the AI model. */
const TELLING = ['error.gone', 'error.modelFailed']

function reasonUnlessTelling(code: number): Reason | undefined {
  return TELLING.includes(reasonOfCode(code) ?? '') ? { key: 'error.general' } : undefined
}

function isFailure(answer: unknown): answer is IPCFailure {
  return (
    typeof answer === 'object' &&
    answer !== null &&
    'success' in answer &&
    answer.success === false &&
    'error' in answer
  )
}
