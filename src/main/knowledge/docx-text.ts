import { DocxExtractionError, readZipEntry } from './zip-entry.ts'

const BODY = 'word/document.xml'
const XML_ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const PARAGRAPH_START = /<w:p(?:\/>|[\s>])/g
const PIECE_START = /<w:t>|<w:t\s|<w:tab\/>|<w:br\/>/g

export function extractDocxText(file: Buffer): string {
  const body = readZipEntry(file, BODY)
  if (!body) throw new DocxExtractionError(`${BODY} not found`)
  const text = wordXmlToText(body.toString('utf8'))
  if (!text.trim()) throw new DocxExtractionError('No text found in document')
  return text
}

/** One line for each paragraph that has text. */
function wordXmlToText(xml: string): string {
  const lines: string[] = []
  const starts = new RegExp(PARAGRAPH_START)
  for (let start = starts.exec(xml); start; start = starts.exec(xml)) {
    if (start[0].endsWith('/>')) continue
    const end = xml.indexOf('</w:p>', starts.lastIndex)
    if (end === -1) break
    const line = paragraphText(xml.slice(starts.lastIndex, end)).trim()
    if (line) lines.push(line)
    starts.lastIndex = end
  }
  return lines.join('\n')
}

function paragraphText(xml: string): string {
  const pieces: string[] = []
  const starts = new RegExp(PIECE_START)
  for (let start = starts.exec(xml); start; start = starts.exec(xml)) {
    if (start[0] === '<w:tab/>') pieces.push('\t')
    else if (start[0] === '<w:br/>') pieces.push('\n')
    else {
      const from = start[0] === '<w:t>' ? starts.lastIndex : xml.indexOf('>', starts.lastIndex) + 1
      const end = from === 0 ? -1 : xml.indexOf('</w:t>', from)
      if (end === -1) break
      pieces.push(decodeXmlEntities(xml.slice(from, end)))
      starts.lastIndex = end
    }
  }
  return pieces.join('')
}

function decodeXmlEntities(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (written, hex, decimal, name) => {
    if (hex && written[2] === 'x') return String.fromCodePoint(Number.parseInt(hex, 16))
    if (decimal) return String.fromCodePoint(Number(decimal))
    return XML_ENTITIES[name] ?? written
  })
}
