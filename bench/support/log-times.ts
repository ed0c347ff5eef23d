/** When a line of the log was written, which begins with its time of day. */
export function timeOfLine(line: string, near = Date.now()): number {
  const [, hours, minutes, seconds] = /^\[(\d+):(\d+):([\d.]+)\]/.exec(line) ?? []
  return new Date(near).setHours(Number(hours), Number(minutes), 0, Number(seconds) * 1000)
}
