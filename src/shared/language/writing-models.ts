/** They make vectors, no text. */
const WRITES_NOTHING = /embed|minilm|\bbge\b|\be5\b/i

/** Whether a model of the local server can be asked for text, by its name. */
export function writesText(model: string): boolean {
  return !WRITES_NOTHING.test(model)
}

const familyOf = (modelName: string) => modelName.split(':')[0]

export function isSameModelFamily(one: string, other: string): boolean {
  return familyOf(one) === familyOf(other)
}
