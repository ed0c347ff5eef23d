import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { initInMemoryConfig } from '../settings/config-service.ts'
import {
  initTranscriptGlossaryService,
  invalidateTranscriptGlossary,
  setWordCheck,
} from './transcript-glossary-service.ts'

test('reads the vocabulary again after a while, or when the dictionary changes', () => {
  let now = 0
  const words: { word: string; pronunciation?: string }[] = []
  const glossary = initTranscriptGlossaryService({
    listDictionary: () => words,
    listPhrases: () => [],
    now: () => now,
  })
  expect(glossary.correct('vs code').text).toBe('vs code')
  words.push({ word: 'VSCode', pronunciation: 'vs code' })
  now = 14_999
  expect(glossary.correct('vs code').text).toBe('vs code')
  invalidateTranscriptGlossary()
  expect(glossary.correct('vs code').corrections).toEqual([{ from: 'vs code', to: 'VSCode', source: 'dictionary' }])
  words.length = 0
  now += 15_000
  expect(glossary.sttHint('base')).toBe('base')
})

test('a source that fails costs no transcription', () => {
  const fail = () => {
    throw new Error('damaged')
  }
  const glossary = initTranscriptGlossaryService({ listDictionary: fail, listPhrases: fail })
  expect(glossary.correct('text')).toEqual({ text: 'text', corrections: [] })
})

test('a learned word takes the place of no word that a dictionary has', async () => {
  const glossary = initTranscriptGlossaryService({
    listDictionary: () => [],
    listPhrases: () => [{ text: 'there kubectl', count: 9 }],
  })
  setWordCheck(async (words) => words.map((word) => word === 'three'))
  expect((await glossary.correctLearned('three kubectrl')).text).toBe('three kubectl')
  expect(glossary.correct('three kubectrl').text).toBe('three kubectl')
  setWordCheck(() => Promise.reject(new Error('no thread')))
  expect((await glossary.correctLearned('kubectll')).text).toBe('kubectll')
})

test('what was learned from typing goes to no server elsewhere, and to a recogniser only what no dictionary has', async () => {
  let now = 0
  const glossary = initTranscriptGlossaryService({
    listDictionary: () => [{ word: 'VSCode' }],
    listPhrases: () => [{ text: 'meet Miyoung at noon on 3F', count: 9 }],
    now: () => now,
  })
  setWordCheck(async (words) => words.map((word) => /^(?:meet|at|noon|on)$/.test(word)))
  expect(glossary.sttHint('', true)).toBe('용어: VSCode.')
  await setImmediate()
  now += 15_000
  const told = () => [glossary.sttHint(''), glossary.promptSection('')]
  initInMemoryConfig({ sttProvider: 'local', llmBackend: 'local' })
  for (const text of told()) expect(text).toMatch(/VSCode[\s\S]*miyoung/i)
  initInMemoryConfig({ sttProvider: 'openai', llmBackend: 'online' })
  for (const text of told()) {
    expect(text).toContain('VSCode')
    expect(text).not.toMatch(/miyoung|noon/i)
  }
  expect(glossary.sttHint('', true)).toBe('용어: VSCode, Miyoung.')
})
