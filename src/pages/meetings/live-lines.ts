import type { CaptionSegment } from '../../shared/captions/captions.ts'

export function replaceSegmentText(lines: readonly CaptionSegment[], id: string, text: string) {
  const index = lines.findIndex((line) => line.id === id)
  const line = lines[index]
  return !line || line.text === text ? lines : lines.with(index, { ...line, text })
}

/** Takes a failed edit back, but not what came after it. */
export function rollbackSegmentText(lines: readonly CaptionSegment[], id: string, failed: string, previous: string) {
  const line = lines.find((other) => other.id === id)
  return line?.text === failed ? replaceSegmentText(lines, id, previous) : lines
}

/** Joins what the main process remembers with what arrived while it was being asked. */
export function mergeRestoredItems<Item extends { id: string }>(
  restored: readonly Item[],
  arrived: readonly Item[],
  order: (item: Item) => number,
): Item[] {
  const byId = new Map<string, Item>()
  for (const item of [...restored, ...arrived]) if (!byId.has(item.id)) byId.set(item.id, item)
  return [...byId.values()].sort((first, second) => order(first) - order(second))
}
