import { SaxesParser } from 'saxes'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { decodeText } from '../system/decode-text.ts'
import { DocxExtractionError, readZipEntry } from './zip-entry.ts'

const BODY = 'word/document.xml'
/** Word packs a document that has a password into a file of another kind. */
const PASSWORD_MARK = Buffer.from('EncryptedPackage', 'utf16le')
/** What a reader of the document doesn't see: settings, deleted and moved text, how characters are pronounced. */
const UNSEEN = new Set(['pPr', 'rPr', 'sectPr', 'tblPr', 'del', 'moveFrom', 'rt'])
const SIGNS = new Map([
  ['tab', '\t'],
  ['ptab', '\t'],
  ['br', '\n'],
  ['cr', '\n'],
  ['noBreakHyphen', '-'],
])

export function extractDocxText(file: Buffer): string {
  if (file.includes(PASSWORD_MARK)) {
    const message = 'The document is protected by a password'
    throw new VyraError(ErrorCode.RAGUnsupportedFormat, message).because('knowledge.error.locked')
  }
  const body = readZipEntry(file, BODY)
  if (!body) throw new DocxExtractionError(`${BODY} not found`)
  const text = wordXmlToText(decodeText(body))
  if (!text.trim()) throw new DocxExtractionError('No text found in document')
  return text
}

/**
 * One line for each paragraph that has text and for each row of a table. A text box stands inside the paragraph
 * that it is fixed to, and comes before it.
 */
function wordXmlToText(xml: string): string {
  const lines: string[] = []
  /** The paragraphs that are open, the innermost last, and what the open cells and rows hold. */
  const paragraphs: string[] = []
  const groups: { element: string; lines: string[] }[] = []
  /** Of the places that hold the same content in two forms: whether the first form had text. */
  const alternatives: boolean[] = []
  let unseen = 0

  const addLine = (line: string) => {
    if (line) (groups.at(-1)?.lines ?? lines).push(line)
  }
  const addText = (text: string) => {
    if (unseen > 0 || paragraphs.length === 0) return
    paragraphs.push(paragraphs.pop() + text)
    if (text.trim()) alternatives.fill(true)
  }
  let isText = false

  const parser = new SaxesParser({ position: false, xmlns: false })
  // A document with a fault in it still holds its text.
  parser.on('error', () => {})
  parser.on('opentag', ({ name }) => {
    const element = localName(name)
    if (unseen > 0 || UNSEEN.has(element) || (element === 'Fallback' && alternatives.at(-1))) unseen++
    else if (element === 'AlternateContent') alternatives.push(false)
    else if (element === 'p') paragraphs.push('')
    else if (element === 'tc' || element === 'tr') groups.push({ element, lines: [] })
    else if (element === 't') isText = true
    else addText(SIGNS.get(element) ?? '')
  })
  parser.on('text', (text) => {
    if (isText) addText(text)
  })
  parser.on('closetag', ({ name }) => {
    const element = localName(name)
    if (unseen > 0) unseen--
    else if (element === 'AlternateContent') alternatives.pop()
    else if (element === 'p') addLine((paragraphs.pop() ?? '').trim())
    else if (element === 't') isText = false
    else if (element === groups.at(-1)?.element) {
      const parts = groups.pop()?.lines ?? []
      const isRow = element === 'tr' && !parts.some((part) => part.includes('\n'))
      addLine(parts.join(isRow ? '\t' : '\n'))
    }
  })
  parser.write(xml).close()
  return lines.join('\n')
}

function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1)
}
