import { eq, or, type SQLWrapper, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { isOnThisMachine } from '../../shared/loopback.ts'
import type { InputPrivacyReceipt } from '../../shared/typing/input-telemetry.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { inputActivity, personalPhrases, suggestions, typingSamples } from '../data/tables.ts'
import { getOllamaServerUrl } from '../language/local-model-server.ts'
import { getLogger } from '../system/logger.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'
import { getPersonalNgramIndex } from './personal-ngram-index.ts'
import { RETENTION_DAYS } from './retention.ts'
import { countRows } from './row-count.ts'

const log = getLogger('InputTelemetryService')

export function readPrivacyReceipt(): InputPrivacyReceipt {
  try {
    return {
      localOnly: isOnThisMachine(getOllamaServerUrl()),
      rawKeyContentStored: false,
      retention: {
        activityDays: RETENTION_DAYS,
        typingSamplesDays: RETENTION_DAYS,
        suggestionDays: RETENTION_DAYS,
        personalPhrases: 'until-deleted',
      },
      counts: {
        activityBuckets: countRows(inputActivity),
        typingSamples: countRows(typingSamples),
        personalPhrases: countRows(personalPhrases),
        suggestions: countRows(suggestions),
      },
    }
  } catch (thrown) {
    log.warn(`입력 개인정보 영수증 조회 실패: ${causeOf(thrown)}`)
    throw thrown
  }
}

/** With everything that would lead back to it. Answers whether there was such a phrase. */
export function deletePhrase(id: string): boolean {
  try {
    const isDeleted = getDatabase().transaction((database) => {
      const stored = database
        .select({ phrase: personalPhrases.phrase })
        .from(personalPhrases)
        .where(eq(personalPhrases.id, id))
        .get()
      if (!stored) return false
      database.delete(personalPhrases).where(eq(personalPhrases.id, id)).run()
      getPersonalGraphService().removePhrase(stored.phrase)
      const holds = (text: SQLWrapper) => sql`instr(${text}, ${stored.phrase}) > 0`
      database.delete(typingSamples).where(holds(typingSamples.text)).run()
      // The history of suggestions keeps what stood before the caret.
      database
        .delete(suggestions)
        .where(or(holds(suggestions.prefixText), holds(suggestions.suggestionText)))
        .run()
      return true
    })
    emptyWriteAheadLog()
    return isDeleted
  } catch (thrown) {
    log.warn(`개인 문구 삭제 실패: ${causeOf(thrown)}`)
    throw thrown
  } finally {
    getPersonalNgramIndex().invalidate()
  }
}

/** All of it or, when that fails, nothing. */
export function deleteInputData(): void {
  try {
    getDatabase().transaction((database) => {
      for (const table of [inputActivity, typingSamples, personalPhrases, suggestions]) database.delete(table).run()
      getPersonalGraphService().clearAll()
    })
    emptyWriteAheadLog()
  } catch (thrown) {
    log.warn(`입력 데이터 삭제 실패: ${causeOf(thrown)}`)
    throw thrown
  } finally {
    getPersonalNgramIndex().invalidate()
  }
  log.info('입력 텔레메트리 데이터 전체 삭제')
}
