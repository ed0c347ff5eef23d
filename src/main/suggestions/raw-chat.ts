type RawChatFamily = 'gemma4' | 'gemma'

const TURN_MARKER = /<\|?\/?(?:turn|start_of_turn|end_of_turn|bos|eos)\|?>/g

/** Models whose chat template is known, so that a text can be put on the model's own turn. */
function detectRawChatFamily(model: string): RawChatFamily | null {
  const name = model.trim().toLowerCase().split('/').at(-1) ?? ''
  if (/^gemma-?4/.test(name)) return 'gemma4'
  return /^gemma-?[23]?(?:[:.-]|$)/.test(name) ? 'gemma' : null
}

/** No text from outside may open or close a turn, also not by what is left when a marker is gone. */
function stripTurnMarkers(text: string): string {
  const stripped = text.replace(TURN_MARKER, '')
  return stripped === text ? text : stripTurnMarkers(stripped)
}

/** The model's turn stays open, so that its first word goes on with the text that stands there. */
export function renderRawChatPrompt(
  model: string,
  parts: { system: string; user: string; assistantPrefix: string },
): string | null {
  const family = detectRawChatFamily(model)
  if (!family) return null
  const [system, user, begun] = [parts.system, parts.user, parts.assistantPrefix].map(stripTurnMarkers)
  return family === 'gemma4'
    ? `<|turn>system\n${system}<turn|>\n<|turn>user\n${user}<turn|>\n<|turn>model\n${begun}`
    : `<start_of_turn>user\n${system}\n\n${user}<end_of_turn>\n<start_of_turn>model\n${begun}`
}

export function rawChatStopSequences(model: string): string[] {
  const family = detectRawChatFamily(model)
  if (!family) return []
  return family === 'gemma4' ? ['<turn|>', '<|turn>'] : ['<end_of_turn>', '<start_of_turn>']
}
