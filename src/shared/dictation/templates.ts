export interface TemplateField {
  /** The key of the field's value and of its placeholder. */
  id: string
  name: string
  label: string
  promptText: string
  required: boolean
  maxDurationSec: number
}

export interface DictationTemplate {
  id: string
  name: string
  description: string
  /** In the order in which they are dictated. */
  fields: TemplateField[]
  /** The result, with each field's id between double braces. */
  outputFormat: string
  isBuiltin: boolean
  createdAt: number
  updatedAt: number
}

export type DictationTemplateDraft = Pick<DictationTemplate, 'name' | 'description' | 'fields' | 'outputFormat'>

export interface TemplateSessionState {
  templateId: string
  templateName: string
  state: 'field-prompting' | 'completing'
  currentFieldIndex: number
  totalFields: number
  currentField: TemplateField
  fieldValues: Record<string, string>
}

export interface TemplateFieldCompleted {
  fieldId: string
  fieldName: string
  value: string
  nextField: TemplateField | null
}

export interface TemplateSessionCompleted {
  templateId: string
  outputText: string
  fieldValues: Record<string, string>
}

type FieldIdProblem = 'empty' | 'duplicate' | null

/** One answer a field. Every field that shares its id is marked, because one value would replace the other. */
export function templateFieldIdProblems(fields: readonly Pick<TemplateField, 'id'>[]): FieldIdProblem[] {
  return fields.map(({ id }) => {
    if (!id.trim()) return 'empty'
    return fields.filter((field) => field.id === id).length > 1 ? 'duplicate' : null
  })
}

export function findTemplateFieldIdProblem(
  fields: readonly Pick<TemplateField, 'id'>[],
): { problem: Exclude<FieldIdProblem, null>; index: number; id: string } | null {
  const problems = templateFieldIdProblems(fields)
  const index = problems.findIndex((problem) => problem !== null)
  const problem = problems[index]
  return problem ? { problem, index, id: fields[index]?.id ?? '' } : null
}

/** Whether the field's value comes within a line, as a name or a subject does. */
export function isWithinLine(fieldId: string, outputFormat: string): boolean {
  const placeholder = `{{${fieldId}}}`
  return outputFormat.split('\n').some((line) => line.includes(placeholder) && line.trim() !== placeholder)
}

/** Fills the placeholders in one pass, so that braces inside a value stay as they were spoken. */
export function renderTemplateOutput(outputFormat: string, values: ReadonlyMap<string, string>): string {
  return outputFormat.replace(/\{\{([^}]+)\}\}/g, (_placeholder, id: string) => values.get(id) ?? '').trim()
}
