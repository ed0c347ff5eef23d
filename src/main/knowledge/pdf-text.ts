import { getDocument, type PDFPageProxy } from 'unpdf/pdfjs'
import { ErrorCode, errorFrom, type VyraError } from '../../shared/errors.ts'
import { MAX_TEXT_LENGTH } from './chunking.ts'

/** Phones print as much onto each page that they scan. */
const LONGEST_STAMP = 40
/** Only errors: what a damaged file makes the library say isn't ours to print. */
const VERBOSITY = 0

/**
 * What a PDF shows, with a line for each of its lines. `characterMaps` is the folder of tables that tell which
 * letters the fonts mean which East Asian files only name.
 */
export async function extractPdfText(file: Buffer, characterMaps: string): Promise<string> {
  const loading = getDocument({
    // Its reader refuses buffers of Node's own kind.
    data: new Uint8Array(file.buffer, file.byteOffset, file.length),
    cMapUrl: `${characterMaps}/`,
    cMapPacked: true,
    verbosity: VERBOSITY,
  })
  const document = await loading.promise.catch((thrown) => {
    throw thrown.name === 'PasswordException' ? lockedDocument(thrown) : thrown
  })
  const pages: string[] = []
  let length = 0
  for (let number = 1; number <= document.numPages && length < MAX_TEXT_LENGTH; number++) {
    const page = await document.getPage(number)
    const text = await readPage(page)
    length += text.length
    if (isReadable(text)) pages.push(joinHyphenated(text.trim()))
    page.cleanup()
  }
  const [first = ''] = pages
  if (pages.length > 1 && first.length < LONGEST_STAMP && pages.every((text) => text === first)) return ''
  // Letters of a font that doesn't say what they mean.
  return pages
    .filter(Boolean)
    .join('\n')
    .replace(/[\p{Co}\p{Cn}\ufffd]+/gu, ' ')
    .trim()
}

/** With what was filled into a form or written onto the page, behind the words that ask for it. */
async function readPage(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent()
  const pieces = items.filter((item) => 'str' in item)
  const others: string[] = []
  for (const { textContent, rect } of await page.getAnnotations()) {
    const written = textContent?.join('\n').trim()
    if (!written) continue
    const [left, bottom, , top] = rect
    const label = pieces.findLast(({ transform: [, , , , x, y] }) => x < left && y >= bottom && y < top)
    if (label) label.str += ` ${written}`
    else others.push(written)
  }
  const text = pieces.map(({ str, hasEOL }) => str + (hasEOL ? '\n' : ''))
  return [text.join(''), ...others].join('\n')
}

/** Where a font doesn't say which letters it shows, there are the numbers of their shapes, from 1 on. */
function isReadable(text: string): boolean {
  return (text.match(/(?!\s)\p{Cc}/gu)?.length ?? 0) <= text.length / 10
}

function lockedDocument(thrown: unknown): VyraError {
  return errorFrom(thrown, ErrorCode.RAGUnsupportedFormat).because('knowledge.error.locked')
}

/** A word that a line's end has cut in two is found by nobody. */
function joinHyphenated(text: string): string {
  return text.replace(/(\p{Ll})[-\u00ad]\n(?=\p{Ll})/gu, '$1')
}
