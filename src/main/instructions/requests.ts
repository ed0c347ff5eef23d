import { ErrorCode, ipcError, VyraError } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getChainService } from './chain-service.ts'
import { getCustomInstructionService } from './custom-instruction-service.ts'
import { getZaredCommandService } from './zared-command-service.ts'

export function registerInstructionHandlers(): void {
  const instructions = getCustomInstructionService
  handle('instruction:getAll', () => instructions().getAll())
  handle('instruction:getById', ({ id }) => instructions().getById(id))
  handle('instruction:create', (draft) => instructions().create(draft), {
    code: ErrorCode.ConfigWriteFailed,
    message: 'Failed to create instruction',
  })
  handle('instruction:update', ({ id, ...patch }) => instructions().update(id, 'data' in patch ? patch.data : patch), {
    code: ErrorCode.ConfigWriteFailed,
    message: 'Failed to update instruction',
  })
  handle('instruction:delete', ({ id }) => {
    if (instructions().delete(id)) return undefined
    return instructions().getById(id)
      ? ipcError(ErrorCode.ConfigWriteFailed, 'Cannot delete builtin instruction')
      : ipcError(ErrorCode.ConfigKeyNotFound, `Instruction not found: ${id}`)
  })
  handle('instruction:reorder', ({ ids }) => instructions().reorder(ids))
}

export function registerZaredCommandHandlers(): void {
  const commands = getZaredCommandService
  const failed = (operation: string) => ({
    code: ErrorCode.ZaredCommandMatchFailed,
    message: `Failed to ${operation}`,
  })
  handle('zaredCommand:getAll', () => commands().getAllRules(), failed('get voice command rules'))
  handle(
    'zaredCommand:setKeywords',
    ({ instructionId, keywords }) => commands().setKeywordsForInstruction(instructionId, keywords),
    failed('set keywords'),
  )
  handle('zaredCommand:setEnabled', ({ enabled }) => commands().setEnabled(enabled), failed('set enabled state'))
  handle('zaredCommand:isEnabled', () => commands().isEnabled())
}

export function registerChainHandlers(): void {
  const chains = getChainService
  handle('chain:getAll', () => chains().getAll())
  handle('chain:create', (draft) => chains().create(draft), {
    code: ErrorCode.ConfigWriteFailed,
    message: 'Failed to create chain',
  })
  handle('chain:update', (changes) => unlessMissing(() => chains().update(changes)), {
    code: ErrorCode.ConfigWriteFailed,
    message: 'Failed to update chain',
  })
  handle('chain:delete', ({ id }) => unlessMissing(() => chains().delete(id)), {
    code: ErrorCode.ConfigWriteFailed,
    message: 'Failed to delete chain',
  })
  handle('chain:execute', ({ chainId, text }) => chains().execute(chainId, text), {
    code: ErrorCode.ChainExecutionFailed,
    message: 'Chain execution failed',
    keepsCode: true,
  })
}

/** A chain that is gone is reported as that, with the service's own words. */
function unlessMissing<Answer>(work: () => Answer) {
  try {
    return work()
  } catch (thrown) {
    if (thrown instanceof VyraError && thrown.code === ErrorCode.ChainNotFound) {
      return ipcError(thrown.code, thrown.message)
    }
    throw thrown
  }
}
