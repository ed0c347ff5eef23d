export interface ByteReader {
  read(): Promise<{ done: boolean; value?: Uint8Array }>
  cancel(): Promise<void>
}

/** No model answers so much. What sends on without end, such as a sound stream, would fill the memory. */
const LONGEST_LINE = 8 * 1024 * 1024

/** The lines of a UTF-8 text, however its bytes were cut; the last one may lack its line break. The caller ends the reader. */
export async function* readLines(reader: ByteReader): AsyncGenerator<string, void, void> {
  const decoder = new TextDecoder()
  let unfinished = ''
  for (;;) {
    const { done, value } = await reader.read()
    const lines = decoder.decode(value, { stream: !done }).split('\n')
    lines[0] = unfinished + lines[0]
    unfinished = lines.pop() ?? ''
    if (unfinished.length > LONGEST_LINE) throw new Error('The server sends a line without end')
    yield* lines
    if (done) break
  }
  yield unfinished
}
