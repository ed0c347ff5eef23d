import { ErrorCode, VyraError } from '../errors.ts'
import type { DictionaryCategory, DictionaryUpdate } from './types.ts'

/** In code points, after trimming. The cloud backend refuses more. */
export const DICTIONARY_LIMITS = { word: 120, pronunciation: 200 } as const

type DictionaryProblem =
  { reason: 'empty-word' } | { reason: 'too-long'; field: keyof typeof DICTIONARY_LIMITS; max: number }

export type Validated<Value> = { ok: true; value: Value } | { ok: false; problem: DictionaryProblem }

interface DictionaryDraft {
  word: string
  pronunciation: string | null
}

interface DictionaryPatch extends Partial<DictionaryDraft> {
  category?: DictionaryCategory
}

function normalizeDictionaryWord(word: string): string | null {
  return word.trim() || null
}

/** Undefined leaves a stored pronunciation as it is, null clears it. */
function normalizeDictionaryPronunciation(pronunciation: string | null | undefined): string | null | undefined {
  return pronunciation === undefined ? undefined : pronunciation?.trim() || null
}

/** Two words of one category with the same key are the same word. */
export function dictionaryIdentityKey(word: string): string {
  return word.trim().toLowerCase()
}

export function findDictionaryIdentityConflict<Candidate extends { id: string; word: string }>(
  word: string,
  candidates: Iterable<Candidate>,
  excludedId?: string,
): Candidate | undefined {
  const key = dictionaryIdentityKey(word)
  for (const candidate of candidates) {
    if (candidate.id !== excludedId && dictionaryIdentityKey(candidate.word) === key) return candidate
  }
  return undefined
}

function dictionaryLengthProblem(
  field: keyof typeof DICTIONARY_LIMITS,
  value: string | null | undefined,
): DictionaryProblem | null {
  const max = DICTIONARY_LIMITS[field]
  return value && [...value].length > max ? { reason: 'too-long', field, max } : null
}

export function validateDictionaryDraft(draft: {
  word: string
  pronunciation?: string | null
}): Validated<DictionaryDraft> {
  const word = normalizeDictionaryWord(draft.word)
  if (word === null) return { ok: false, problem: { reason: 'empty-word' } }
  const pronunciation = normalizeDictionaryPronunciation(draft.pronunciation) ?? null
  const problem = dictionaryLengthProblem('word', word) ?? dictionaryLengthProblem('pronunciation', pronunciation)
  return problem ? { ok: false, problem } : { ok: true, value: { word, pronunciation } }
}

export function buildDictionaryUpdatePatch(update: Omit<DictionaryUpdate, 'id'>): Validated<DictionaryPatch> {
  const patch: DictionaryPatch = {}
  if (update.word !== undefined) {
    const word = normalizeDictionaryWord(update.word)
    if (word === null) return { ok: false, problem: { reason: 'empty-word' } }
    patch.word = word
  }
  const pronunciation = normalizeDictionaryPronunciation(update.pronunciation)
  if (pronunciation !== undefined) patch.pronunciation = pronunciation
  if (update.category !== undefined) patch.category = update.category
  const problem = dictionaryLengthProblem('word', patch.word) ?? dictionaryLengthProblem('pronunciation', pronunciation)
  return problem ? { ok: false, problem } : { ok: true, value: patch }
}

export function dictionaryWriteProblemError(problem: DictionaryProblem): VyraError {
  if (problem.reason === 'empty-word') {
    const details = { reason: problem.reason, field: 'word' }
    return new VyraError(ErrorCode.DictionaryImportInvalidFormat, 'Dictionary word is empty', details)
  }
  const message = `Dictionary ${problem.field} exceeds ${problem.max} characters`
  return new VyraError(ErrorCode.DictionaryImportInvalidFormat, message, { ...problem })
}

/** The database's answer to a row that breaks a unique key. */
export function isUniqueConstraintViolation(error: unknown): boolean {
  return error instanceof Error && /unique/i.test(error.message)
}
