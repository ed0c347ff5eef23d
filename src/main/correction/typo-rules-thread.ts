import { parentPort, workerData } from 'node:worker_threads'
import { createWordKnowledge } from '../../shared/correction/word-knowledge.ts'
import { causeOf } from '../../shared/errors.ts'
import { readDictionary } from './dictionary-file.ts'
import { TypoRules } from './typo-rules.ts'
import type { DictionaryFolders, TypoRulesAnswer, TypoRulesOrder } from './typo-rules-client.ts'

const { korean, english, others } = workerData as DictionaryFolders
const rules = new TypoRules(
  createWordKnowledge({
    english: readDictionary(english),
    others: others.map(readDictionary),
    korean: korean ? readDictionary(korean) : undefined,
  }),
)
const reply = (answer: TypoRulesAnswer) => parentPort?.postMessage(answer)

parentPort?.on('message', ({ id, rule, values }: TypoRulesOrder) => {
  try {
    const carryOut = rules[rule] as (...values: readonly unknown[]) => unknown
    reply({ id, value: carryOut.call(rules, ...values) })
  } catch (thrown) {
    reply({ id, failure: causeOf(thrown) })
  }
})
