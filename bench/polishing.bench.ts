import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { until } from '../e2e/support/display.ts'
import { acceptPolished, isSameWording } from '../src/shared/language/model-answers.ts'
import { report } from './support/figures.ts'

const folder = fileURLToPath(new URL('../../shared/language/', import.meta.url))
if (!existsSync(folder)) {
  process.stdout.write('Polishing: skipped, since no language model is here\n')
  process.exit(0)
}

const { getLocalLLMService } = await import('../src/main/language/local-llm-service.ts')
const { textTask } = await import('../src/main/language/prompts.ts')
const { initInMemoryConfig } = await import('../src/main/settings/config-service.ts')

const PORT = 11_800 + (process.pid % 100)
const server = spawn(`${folder}serve`, [String(PORT)], { stdio: ['ignore', 'pipe', 'ignore'], detached: true })
let said = ''
server.stdout.on('data', (text) => {
  said += text
})
try {
  await until('the model', () => said.includes('ready:'))
  initInMemoryConfig({ ollamaServerUrl: `http://127.0.0.1:${PORT}`, llmModelId: 'smollm2' })
  const local = getLocalLLMService()
  await local.checkConnection()
  const polish = async (spoken: string) => (await local.generate(spoken, textTask(spoken, 'refine'))).text
  await polish('ok').catch(() => undefined)

  const answers: number[] = []
  const checks: number[] = []
  const inserted: string[] = []
  const lines = readFileSync(`${folder}dictated.tsv`, 'utf8').trimEnd().split('\n')
  for (const line of lines) {
    const [, spoken = '', written = ''] = line.split('\t')
    const askedAt = performance.now()
    const answer = await polish(spoken).catch(() => '')
    const answeredAt = performance.now()
    const polished = acceptPolished(spoken, answer)
    checks.push(performance.now() - answeredAt)
    answers.push(answeredAt - askedAt)
    if (polished && !isSameWording(polished, spoken)) {
      inserted.push(`${isSameWording(polished, written) ? 'as hoped' : 'TO JUDGE'}: ${spoken} → ${polished}`)
    }
  }
  report('polishing by a tiny model, its own time', answers)
  report('what the check of its answer adds', checks)
  process.stdout.write(
    `${lines.length - inserted.length} of ${lines.length} sentences were inserted in the words said\n`,
  )
  for (const text of inserted) process.stdout.write(`  ${text}\n`)
} finally {
  if (server.pid) process.kill(-server.pid, 'SIGTERM')
}
process.exit(0)
