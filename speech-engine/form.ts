/** The parts of a multipart form by name, without copying the audio in it. */
export function readForm(body: Buffer, contentType: string): Map<string, Buffer> {
  const boundary = /boundary="?([^";]+)/.exec(contentType)?.[1]
  const parts = new Map<string, Buffer>()
  if (!boundary) return parts
  const delimiter = Buffer.from(`\r\n--${boundary}`)
  let start = body.indexOf(delimiter.subarray(2)) + delimiter.length - 2
  for (let end = body.indexOf(delimiter, start); end !== -1; end = body.indexOf(delimiter, start)) {
    const headEnd = body.indexOf('\r\n\r\n', start)
    const name = /name="([^"]*)"/.exec(body.toString('utf8', start, headEnd))?.[1]
    if (name) parts.set(name, body.subarray(headEnd + 4, end))
    start = end + delimiter.length
  }
  return parts
}
