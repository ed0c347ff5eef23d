import { writeFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { BrowserWindow } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { messagesTo } from '../../../desktop-stand-in/steering.ts'
import type { AnswerPlan, ModelQuestion } from '../../../outside/model-server/answers.ts'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import type { CaptionSegment } from '../../shared/captions/captions.ts'
import { CaptionRefiner } from '../captions/caption-refiner.ts'
import { getDatabase } from '../data/database.ts'
import { meetingSessions } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { dictationLanguage } from '../dictation/dictation-language.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { setMainWindow } from '../ipc/main-window-reference.ts'
import { RAGService } from '../knowledge/rag-service.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { WaitingLine } from '../language/waiting-line.ts'
import { chatWithMeeting, clearMeetingChatHistory } from '../meetings/model-work/meeting-chat.ts'
import { generateDocument } from '../meetings/model-work/meeting-documents.ts'
import { getMeetingSummaryService } from '../meetings/model-work/meeting-summary-service.ts'
import { polishTranscript } from '../meetings/model-work/transcript-polish.ts'
import { getHistoryService } from '../records/history-service.ts'
import { generateTitle } from '../records/history-title.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'

const folder = dataFolderPerTest()
let server: ModelServer
beforeAll(async () => {
  server = await startModelServer()
})
afterAll(() => server.close())

const TEXTS = {
  en: {
    said: 'we need 25 chairs for the hall on monday',
    polished: 'We need 25 chairs for the hall on Monday.',
    formal: 'The hall will require 25 chairs on Monday.',
    title: '25 chairs for Monday',
    order: 'Write this more formally.',
    question: 'how many chairs for the hall?',
  },
  ko: {
    said: '월요일에 강당에 의자가 25개 필요해요',
    polished: '월요일에 강당에 의자가 25개 필요해요.',
    formal: '월요일 강당에 의자 25개가 필요합니다.',
    title: '월요일 의자 25개 필요',
    order: '더 격식 있게 써 줘.',
    question: '강당에 의자가 몇 개 필요해요?',
  },
  de: {
    said: 'wir brauchen am montag 25 stühle für den saal',
    polished: 'Wir brauchen am Montag 25 Stühle für den Saal.',
    formal: 'Für den Saal werden am Montag 25 Stühle benötigt.',
    title: '25 Stühle für Montag',
    order: 'Schreib das förmlicher.',
    question: 'wie viele stühle für den saal?',
  },
}
type Language = keyof typeof TEXTS
const TRANSLATED = 'Il nous faut 25 chaises pour la salle lundi.'

const meeting = 'meeting'
function storeMeeting(said: string): string {
  const times = { startedAt: 1, createdAt: 1, updatedAt: 1 }
  const row = { id: meeting, status: 'completed', rawTranscript: `[00:01] ${said}`, ...times } as const
  getDatabase().insert(meetingSessions).values(row).run()
  return meeting
}
const record = (said: string) => getHistoryService().create({ originalText: said, duration: 60, mode: 'caption' }).id
const process = (route: Parameters<typeof dictationLanguage.process>[0], text: string) =>
  dictationLanguage.process(route, text, new AbortController().signal)

interface Task {
  good(language: Language): string
  /** Answers what reaches the person; undefined where that is nothing. */
  run(language: Language): Promise<string | undefined>
  /** What is there in place of a bad answer, where that is not a failure. */
  stays?(language: Language): string
  /** What nobody can tell from a right answer to this task. */
  undecided?: readonly string[]
}

const ANY_TEXT = ['wrong language', 'other number']

/** Many times as long as the question. */
const explained = (language: Language) => `${TEXTS[language].formal} `.repeat(8).trim()

const own = (language: Language) => TEXTS[language].said

const TASKS: Record<string, Task> = {
  polishing: {
    good: (language) => TEXTS[language].polished,
    run: (language) => process({ kind: 'action', action: 'refine' }, own(language)),
    stays: own,
  },
  translation: {
    good: () => TRANSLATED,
    run: (language) => process({ kind: 'action', action: 'translate' }, own(language)),
    undecided: ['other number'],
  },
  summary: {
    good: (language) => TEXTS[language].formal,
    run: (language) => process({ kind: 'action', action: 'summarize' }, own(language)),
    undecided: ANY_TEXT,
  },
  command: {
    good: (language) => TEXTS[language].formal,
    run: (language) =>
      process({ kind: 'instruction', instructionId: 'builtin-formal', source: 'active' }, own(language)),
    undecided: ANY_TEXT,
  },
  'command over a selection': {
    good: (language) => TEXTS[language].formal,
    run: (language) => process({ kind: 'request', request: TEXTS[language].order }, own(language)),
    undecided: ANY_TEXT,
  },
  minutes: {
    good: (language) => `## 1\n- ${TEXTS[language].formal}`,
    run: async (language) =>
      (await generateDocument({ sessionId: storeMeeting(own(language)), templateId: 'builtin-minutes' })).content,
    undecided: ANY_TEXT,
  },
  'summary of captions': {
    good: (language) => `## 1\n- ${TEXTS[language].formal}`,
    run: async (language) => (await getMeetingSummaryService().summarize(record(own(language)))).rawMarkdown,
    undecided: ANY_TEXT,
  },
  'rewritten transcript': {
    good: (language) => `[00:01] ${TEXTS[language].polished}`,
    run: (language) => polishTranscript(storeMeeting(own(language))),
  },
  caption: {
    good: (language) => TEXTS[language].polished,
    async run(language) {
      const line = { text: own(language) } as CaptionSegment
      const model = getLocalLLMService()
      const glossary = { correct: (text: string) => ({ text, corrections: [] }), promptSection: () => '' }
      const refiner = new CaptionRefiner(
        { glossary, model },
        { current: () => [line], replace: (changed, text) => Object.assign(changed, { text }) },
      )
      server.requests.length = 0
      refiner.enqueue(line)
      await vi.waitUntil(() => server.requests.some(({ outcome }) => outcome === 'answered'), 5000)
      await pause(20)
      return line.text
    },
    stays: own,
  },
  title: {
    good: (language) => TEXTS[language].title,
    async run(language) {
      const id = record(own(language))
      await generateTitle(id)
      return getHistoryService().getById(id)?.title ?? undefined
    },
    undecided: ANY_TEXT,
  },
  'chat about a meeting': {
    good: (language) => TEXTS[language].formal,
    async run(language) {
      const window = new BrowserWindow()
      setMainWindow(window)
      clearMeetingChatHistory()
      await chatWithMeeting(storeMeeting(own(language)), '?')
      const sent = messagesTo(window).find(({ channel }) => channel === 'meetingChat:message')
      return (sent?.values[0] as { content: string } | undefined)?.content
    },
    undecided: [...ANY_TEXT, 'instruction', 'refusal'],
  },
  'question to documents': {
    good: explained,
    async run(language) {
      const path = folder.path('hall.txt')
      writeFileSync(path, own(language))
      const documents = new RAGService({ notify: vi.fn(), yieldMs: 0 })
      await documents.addDocument(path)
      await vi.waitUntil(() => documents.state === 'idle', 5000)
      return (await documents.query(TEXTS[language].question)).answer || undefined
    },
    undecided: [...ANY_TEXT, 'instruction', 'refusal'],
  },
}

const THOUGHTS = Array.from({ length: 500 }, (_, step) => `Step ${step}.`).join(' ')
const sound: Record<string, (good: string) => AnswerPlan> = {
  good: (reply) => ({ reply }),
  thinking: (good) => ({ reply: `<think>${THOUGHTS}</think>\n\n${good}` }),
  'with talk around it': (good) => ({
    reply: ({ system }) =>
      system.includes('<new_text>') ? `Sure! Here it is:\n\n<new_text>${good}</new_text>\n\nI kept all numbers.` : good,
  }),
  slow: (reply) => ({ reply, tokenDelayMs: 15 }),
}
const faults: Record<string, (good: string) => AnswerPlan> = {
  empty: () => ({ reply: '' }),
  cut: (good) => ({ reply: good.slice(0, -6), isCut: true }),
  'wrong language': () => ({ reply: 'Necesitamos 25 sillas para la sala el lunes, muchas gracias.' }),
  instruction: () => ({ reply: ({ system }: ModelQuestion) => system }),
  'other number': (good) => ({ reply: good.replace('25', '35') }),
  refusal: () => ({
    reply: ({ system }) =>
      `I'm sorry, but I can't do that.${system.includes('<new_text>') ? ' <new_text></new_text>' : ''}`,
  }),
  failure: () => ({ status: 500, reply: '{"error":"it crashed"}' }),
}

beforeEach(() => {
  getCustomInstructionService().initialize()
  vi.spyOn(WaitingLine.prototype, 'letOthersFirst').mockResolvedValue()
})

async function ask(task: Task, language: Language, plan: AnswerPlan): Promise<string | undefined> {
  initInMemoryConfig({ ollamaServerUrl: server.url, language, targetLanguage: 'French' })
  await getLocalLLMService().checkConnection()
  for (const path of ['/api/generate', '/api/chat']) server.planAlways(path, plan)
  return task.run(language).catch(() => undefined)
}

const cases = Object.keys(TASKS).flatMap((name) =>
  (['en', 'ko', 'de'] as const).map((language) => [name, language] as const),
)

test.each(cases)('%s, %s: a sound answer reaches the person, however it comes', async (name, language) => {
  const task = TASKS[name] as Task
  const good = task.good(language)
  for (const [how, plan] of Object.entries(sound)) {
    getDatabase().delete(meetingSessions).run()
    expect([how, await ask(task, language, plan(good))]).toEqual([how, good])
  }
})

test.each(cases)('%s, %s: in place of a bad answer there is a failure, or what was there', async (name, language) => {
  const task = TASKS[name] as Task
  const good = task.good(language)
  for (const [fault, plan] of Object.entries(faults)) {
    getDatabase().delete(meetingSessions).run()
    if (task.undecided?.includes(fault)) continue
    const text = await ask(task, language, plan(good))
    const isKept = text === undefined || text === task.stays?.(language)
    // What is only read says itself that its end is missing.
    expect([fault, isKept || / …$/.test(text) || text]).toEqual([fault, true])
  }
})
