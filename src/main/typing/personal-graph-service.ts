/** Nothing is learned from typing in this version, so that there are no phrases to draw on. */
const personalGraph = {
  listRecentTexts: (): { text: string; count: number }[] => [],
}
export function getPersonalGraphService(): typeof personalGraph {
  return personalGraph
}
