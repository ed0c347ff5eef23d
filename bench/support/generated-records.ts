import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import Connection from 'better-sqlite3'
import { MEETING_TABLES, RECORD_TABLES } from '../../src/main/data/table-scripts.ts'

const ENTRIES = 100_000
const MEETINGS = 1000
const LINES_OF_A_MEETING = 400
const TEN_MINUTES = 600_000

const COMMON =
  `회의 자료 정리 오늘 내일 프로젝트 일정 확인 부탁 안녕하세요 보고서 고객 문의 답변 배포 서버 데이터 음성 번역 요약
  meeting project schedule the report please send update customer design review and with for from this`.split(/\s+/)
const SYLLABLES = '가나다라마바사아자차카타파하고노도로모보소오조초코토포호'
const LETTERS = 'abcdefghijklmnopqrstuvwxyz'

let state = 1
/** The same numbers at every run, so that figures can be compared. */
function random(below: number): number {
  state = (state * 48_271) % 2_147_483_647
  return state % below
}

/** Common words and rare ones, of two languages. */
export function sentence(length: number): string {
  return Array.from({ length }, () => {
    if (random(4) > 0) return COMMON[random(COMMON.length)]
    const alphabet = random(2) ? SYLLABLES : LETTERS
    return Array.from({ length: 2 + random(6) }, () => alphabet[random(alphabet.length)]).join('')
  }).join(' ')
}

/** Years of dictations and meetings, as an early version of the program left them: without search tables. */
export function generateRecords(path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  const connection = new Connection(path)
  connection.exec(RECORD_TABLES + MEETING_TABLES)
  const entry = connection.prepare(`INSERT INTO history
    (id, original_text, polished_text, duration, word_count, created_at, updated_at) VALUES (?, ?, ?, 10, 30, ?, 1)`)
  const meeting = connection.prepare(`INSERT INTO meeting_sessions
    (id, title, raw_transcript, status, started_at, created_at, updated_at) VALUES (?, ?, ?, 'completed', ?, 1, 1)`)
  const now = Date.now()
  connection.transaction(() => {
    for (let index = 0; index < ENTRIES; index++) {
      const text = sentence(15 + random(40))
      entry.run(randomUUID(), text, `${text}.`, now - index * TEN_MINUTES)
    }
    for (let index = 0; index < MEETINGS; index++) {
      const lines = Array.from({ length: LINES_OF_A_MEETING }, (_, line) => {
        const [minutes, seconds] = [Math.floor(line / 10), (line % 10) * 6].map((part) => String(part).padStart(2, '0'))
        return `[${minutes}:${seconds}] [화자 ${line % 3}] ${sentence(12)}`
      })
      meeting.run(randomUUID(), sentence(3), lines.join('\n'), now - index * 100 * TEN_MINUTES)
    }
  })()
  connection.close()
}
