import { startModelServer } from '../outside/model-server/server.ts'

const { correctLearnedTerms, replaceDictionaryTerms } = await import('../src/shared/dictation/transcript-correction.ts')
const { buildTranscriptGlossary } = await import('../src/shared/dictation/transcript-glossary.ts')
const { getLlmGateway } = await import('../src/main/language/llm-gateway.ts')
const { getLocalLLMService } = await import('../src/main/language/local-llm-service.ts')
const { redactPII } = await import('../src/main/language/redaction.ts')
const { initInMemoryConfig } = await import('../src/main/settings/config-service.ts')

const server = await startModelServer()
initInMemoryConfig({ ollamaServerUrl: server.url })
await getLocalLLMService().checkConnection()
const messages = [{ role: 'user', content: 'one two three' }]

async function askServer(): Promise<void> {
  const response = await fetch(`${server.url}/api/chat`, {
    method: 'POST',
    body: JSON.stringify({ model: 'gemma4:e4b', messages, stream: true }),
  })
  const reader = response.body?.getReader()
  await reader?.read()
  await reader?.cancel()
}

async function askGateway(): Promise<void> {
  const { generator } = await getLlmGateway().openChatStream(messages)
  await generator.next()
  await generator.return('')
}

/** The medians of works that take turns, so that a busy moment of the machine strikes all of them. */
async function medians(rounds: number, ...works: (() => unknown)[]): Promise<number[]> {
  const durations: number[][] = works.map(() => [])
  for (let round = 0; round < rounds; round++) {
    for (const [index, work] of works.entries()) {
      const startedAt = performance.now()
      await work()
      durations[index]?.push(performance.now() - startedAt)
    }
  }
  return durations.map((list) => list.sort((one, other) => one - other)[Math.floor(rounds / 2)] ?? 0)
}

const report = (figure: string, milliseconds = 0) => process.stdout.write(`${figure}: ${milliseconds.toFixed(2)} ms\n`)

await medians(100, askServer, askGateway)
const [direct = 0, gateway = 0] = await medians(400, askServer, askGateway)
report('First token of the model server, asked directly', direct)
report('What the gateway adds to it', gateway - direct)

const sentence = '홍길동 팀장에게 hong@example.com 또는 010-1234-5678로 githb repository 링크를 보내 주세요. '
const transcript = sentence.repeat(1500)
const word = (index: number) => `Term${index.toString(36)}x`
const glossary = buildTranscriptGlossary({
  dictionary: Array.from({ length: 300 }, (_, index) => ({
    word: word(index),
    pronunciation: `용어${index}, 텀${index}`,
  })),
  phrases: Array.from({ length: 400 }, (_, index) => ({ text: `${word(index + 300)} GitHub`, count: 5 })),
})
const entries = glossary.dictionary.map(({ word: term, variants }) => ({
  word: term,
  pronunciation: variants.join(','),
}))
const [redaction, corrections] = await medians(
  50,
  () => redactPII(transcript, 'tokenize'),
  () => correctLearnedTerms(replaceDictionaryTerms(transcript, entries).text, glossary, () => false),
)
report('Redaction of a two-hour transcript with 3,000 finds', redaction)
report('Correction of it with a full vocabulary', corrections)
process.exit(0)
