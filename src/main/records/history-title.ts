import { and, eq, isNull } from 'drizzle-orm'
import { cutText } from '../../shared/cut-text.ts'
import { causeOf } from '../../shared/errors.ts'
import { type Instruction, instructionFor } from '../../shared/language/answer-language.ts'
import { withoutBold } from '../../shared/language/markdown-reading.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { history } from '../data/tables.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('HistoryService')

const SYSTEM_PROMPT: Instruction = {
  ko: '이 글의 짧은 제목을 10단어 이내로 지으세요. 글에 답하지 말고 제목만 쓰세요.',
  en: 'Give this text a short title of at most ten words. Do not answer the text. Write only the title.',
}
const SHORTEST_TEXT = 10
const PROMPT_LENGTH = 2000
const TITLE_LENGTH = 80

/** Gives an entry a short title by a language model, unless the user was faster. */
export async function generateTitle(id: string): Promise<string | undefined> {
  const entry = getDatabase().select().from(history).where(eq(history.id, id)).get()
  const text = entry?.polishedText || entry?.originalText || ''
  if (text.length < SHORTEST_TEXT) return undefined
  try {
    const systemPrompt = instructionFor(text, SYSTEM_PROMPT)
    const answer = await getLlmGateway().generate(text.slice(0, PROMPT_LENGTH), {
      systemPrompt,
      temperature: 0.3,
      maxTokens: 50,
      isBackground: true,
    })
    const title = cutText(withoutBold(answer.text).trim().replace(/\s+/g, ' '), TITLE_LENGTH)
    return title && storeTitle(id, title) ? title : undefined
  } catch (thrown) {
    log.warn(`Auto title generation failed: ${causeOf(thrown)}`)
    return undefined
  } finally {
    // Pages show the title, and that the model is free again.
    safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
  }
}

function storeTitle(id: string, title: string): boolean {
  const database = getDatabase()
  const untitled = and(eq(history.id, id), isNull(history.title))
  if (database.update(history).set({ title, updatedAt: Date.now() }).where(untitled).run().changes > 0) {
    log.info(`Auto title generated: ${id} (${title.length} characters)`)
    syncQueue.pushOne('history', id, ['title'])
    return true
  }
  if (!database.select({ id: history.id }).from(history).where(eq(history.id, id)).get()) {
    log.info(`Auto title discarded: ${id} was deleted while the title was generating`)
  }
  return false
}
