import { and, eq, isNull } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { answeredIn } from '../../shared/language/answer-language.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { history } from '../data/tables.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('HistoryService')

const SYSTEM_PROMPT =
  '다음 텍스트의 핵심 내용을 10단어 이내의 짧은 제목으로 만들어주세요. 제목만 출력하세요. 따옴표나 마침표를 붙이지 마세요.'
const SHORTEST_TEXT = 10
const PROMPT_LENGTH = 2000
const TITLE_LENGTH = 80

/** Gives an entry a short title by a language model, unless the user was faster. */
export async function generateTitle(id: string): Promise<string | undefined> {
  const entry = getDatabase().select().from(history).where(eq(history.id, id)).get()
  const text = entry?.polishedText || entry?.originalText || ''
  if (text.length < SHORTEST_TEXT) return undefined
  try {
    const options = { systemPrompt: answeredIn(configGet('language'), SYSTEM_PROMPT), temperature: 0.3, maxTokens: 50 }
    const reply = await getLlmGateway().generate(text.slice(0, PROMPT_LENGTH), options)
    const title = reply.text
      .trim()
      .replace(/^["']|["']$/g, '')
      .slice(0, TITLE_LENGTH)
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
    syncQueue.pushOne('history', id)
    return true
  }
  if (!database.select({ id: history.id }).from(history).where(eq(history.id, id)).get()) {
    log.info(`Auto title discarded: ${id} was deleted while the title was generating`)
  }
  return false
}
