import { expect, test, vi } from 'vitest'
import { type IPCResult, ipcError, ipcSuccess } from '../../shared/errors.ts'
import type { ModelPullProgress } from '../../shared/language/types.ts'
import { OllamaModelPullController } from './model-pull-controller.ts'

function start(options: { autoSelect?: boolean; models?: string[] } = {}) {
  let progress: (event: Partial<ModelPullProgress>) => void = () => {}
  const port = {
    pullModel: vi.fn(async (): Promise<IPCResult<unknown>> => ipcSuccess()),
    setModel: vi.fn(async (): Promise<IPCResult<unknown>> => ipcSuccess()),
    persistModelId: vi.fn(async (): Promise<IPCResult<unknown>> => ipcSuccess()),
    onPullProgress(listener: (event: ModelPullProgress) => void) {
      progress = listener as typeof progress
      return () => {}
    },
  }
  const settle: (() => void)[] = []
  const controller = new OllamaModelPullController(port, { ...options, schedule: (work) => settle.push(work) })
  controller.attach()
  return {
    controller,
    port,
    settle: () => settle.shift()?.(),
    progress: (event: Partial<ModelPullProgress>) => progress(event),
  }
}

test('follows only its own download, and takes the next one after a moment', async () => {
  const { controller, port, settle, progress } = start()
  const pulled = vi.fn()
  controller.setOnPulled(pulled)
  let finish = (_answer: IPCResult<unknown>) => {}
  port.pullModel.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const running = controller.pull('a')
  progress({ modelId: 'b', percent: 80 })
  for (const [given, shown] of [
    [Number.NaN, 0],
    [42.9, 42],
    [100.7, 100],
    [-3, 0],
  ] as const) {
    progress({ modelId: 'a', percent: given })
    expect(controller.getState().progress.percent).toBe(shown)
  }
  expect(await controller.pull('b')).toBe('busy')
  finish(ipcSuccess())
  expect(await running).toBe('pulled')
  progress({ modelId: 'a', percent: 1 })
  expect(controller.getState()).toMatchObject({ pullingModelId: 'a', progress: { status: 'success', percent: 100 } })
  expect(await controller.pull('a')).toBe('busy')
  settle()
  expect(pulled).toHaveBeenCalledWith('a')
  expect(controller.getState().pullingModelId).toBeNull()
})

test('a download that another view has begun is followed to its end', async () => {
  const { controller, port, settle, progress } = start({ models: ['a'] })
  progress({ modelId: 'b', percent: 10 })
  progress({ modelId: 'a', status: 'success', percent: 100 })
  expect(controller.getState().pullingModelId).toBeNull()
  progress({ modelId: 'a', percent: 10 })
  progress({ modelId: 'a', percent: 43 })
  expect(controller.getState()).toMatchObject({ pullingModelId: 'a', progress: { percent: 43 } })
  await vi.waitFor(() => expect(controller.getState().progress.status).toBe('success'))
  settle()
  expect(controller.getState().pullingModelId).toBeNull()
  expect(port.pullModel).toHaveBeenCalledTimes(1)
})

test('a failed download frees the place at once, and its error stays until the next one', async () => {
  const { controller, port } = start()
  port.pullModel.mockRejectedValueOnce(new Error('cut'))
  expect(await controller.pull('a')).toBe('failed')
  expect(controller.getState()).toMatchObject({
    pullingModelId: null,
    error: { stage: 'pull', failure: { message: 'cut' } },
  })
  expect(await controller.select('b')).toBe(true)
  expect(controller.getState().error?.modelId).toBe('a')
  await controller.pull('a')
  expect(controller.getState().error).toBeNull()
})

test('a model that can’t be made the active one is downloaded all the same', async () => {
  const { controller, port, settle } = start({ autoSelect: true })
  port.setModel.mockResolvedValueOnce(ipcError(1, 'no'))
  expect(await controller.pull('a')).toBe('failed')
  expect(port.persistModelId).not.toHaveBeenCalled()
  settle()
  expect(controller.getState()).toMatchObject({
    pullingModelId: null,
    error: { stage: 'select', failure: { message: 'no' } },
  })
})
