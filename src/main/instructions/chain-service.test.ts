import { afterAll, beforeAll, expect, test } from 'vitest'
import { resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { configGet, initInMemoryConfig } from '../settings/config-service.ts'
import { ChainService } from './chain-service.ts'
import { getCustomInstructionService } from './custom-instruction-service.ts'

let server: ModelServer
const chains = new ChainService()

beforeAll(async () => {
  resetDesktop()
  server = await startModelServer()
  initInMemoryConfig({ ollamaServerUrl: server.url })
  getCustomInstructionService().initialize()
  await getLocalLLMService().checkConnection()
  server.planAlways('/api/generate', { reply: ({ text }) => `${text}+` })
})
afterAll(() => server.close())

const step = (instructionId: string, inputSource = 'previous') => ({ instructionId, inputSource })

test('hands each result to the next step, or the original text', async () => {
  const { id } = chains.create({
    name: ' both ',
    steps: [step('builtin-summarize'), step('builtin-free-prompt'), step('builtin-formal', 'original')],
  })
  const result = await chains.execute(id, '{{text}} $&')
  const [first, second, third] = result.steps.map(({ output }) => output)
  expect(first).toMatch(/^\{\{text\}\} \$&\+$/)
  expect(second).toBe(`${first}+`)
  expect(third).toMatch(/^\{\{text\}\} \$&\+$/)
  expect(result.finalText).toBe(third)

  const restarted = new ChainService()
  restarted.initialize()
  expect(restarted.getAll()).toMatchObject([{ id, name: 'both' }])
  expect(configGet('llmChains')).toHaveLength(1)
})

test('names the step that fails', async () => {
  const { id } = chains.create({ name: 'broken', steps: [step('builtin-summarize'), step('gone')] })
  await expect(chains.execute(id, 'x')).rejects.toMatchObject({
    code: ErrorCode.ChainStepFailed,
    message: 'Instruction not found for step 2: gone',
  })
  server.plan('/api/generate', { status: 500 })
  await expect(chains.execute(id, 'x')).rejects.toThrow('Step 1 ("요약") failed: Ollama responded with 500')
  expect(() => chains.update({ id, name: ' ' })).toThrow('Chain name is empty')
})

test('a new run ends the older one', async () => {
  const { id } = chains.create({ name: 'one', steps: [step('builtin-summarize')] })
  server.requests.length = 0
  server.plan('/api/generate', { hang: true })
  const older = chains.execute(id, 'older')
  await expect.poll(() => server.requests).toHaveLength(1)
  const newer = chains.execute(id, 'newer')
  await expect(older).rejects.toMatchObject({ code: ErrorCode.ChainCancelled })
  expect((await newer).finalText).toMatch(/^newer/)
})
