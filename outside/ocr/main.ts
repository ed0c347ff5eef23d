/**
 * Reads pictures in place of the recogniser of Windows: it takes the same environment variables and
 * prints the same JSON. The reading is done by the machine's tesseract.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import { PNG } from 'pngjs'

const TAGS: Record<string, string> = {
  eng: 'en-US',
  kor: 'ko',
  deu: 'de-DE',
  spa: 'es-ES',
  fra: 'fr-FR',
  ita: 'it-IT',
  por: 'pt-BR',
  rus: 'ru',
  tha: 'th',
  vie: 'vi',
  jpn: 'ja',
  chi_sim: 'zh-Hans-CN',
  chi_tra: 'zh-Hant-TW',
}

/** Windows of many colours lie side by side on a screen: what is dark is judged from place to place. */
const LOCAL_THRESHOLD = ['-c', 'thresholding_method=2']
const BOTH_OUTPUTS = ['-c', 'tessedit_create_txt=1', '-c', 'tessedit_create_tsv=1']

/** With English first, Korean words come apart into syllables. */
const latinLast = (one: string, other: string) => Number(one === 'eng') - Number(other === 'eng')

const { VYRA_OCR_MODE, VYRA_OCR_IMAGE = '', VYRA_OCR_LANG = 'auto', VYRA_OCR_SCALE } = process.env

let running: ChildProcess | undefined
process.once('SIGTERM', () => {
  running?.kill()
  process.exit(143)
})

try {
  process.stdout.write(`${JSON.stringify(await answer())}\n`)
} catch (thrown) {
  process.stdout.write(`${JSON.stringify({ error: 'exception', message: String(thrown) })}\n`)
}

async function answer() {
  const installed = (await tesseract(['--list-langs'])).split('\n').filter((name) => name in TAGS)
  const languages = installed.map((name) => TAGS[name])
  if (VYRA_OCR_MODE === 'languages') return { languages }
  if (installed.length === 0) return { error: 'no-language' }
  const scale = Number(VYRA_OCR_SCALE)
  if (!(scale > 0)) throw new Error(`VYRA_OCR_SCALE is no number: ${VYRA_OCR_SCALE}`)
  const chosen = installed.find((name) => TAGS[name] === VYRA_OCR_LANG)
  const values = [
    '-',
    '-',
    '-l',
    chosen ?? [...installed].sort(latinLast).join('+'),
    ...LOCAL_THRESHOLD,
    ...BOTH_OUTPUTS,
  ]
  const output = await tesseract(values, enlarged(PNG.sync.read(readFileSync(VYRA_OCR_IMAGE)), scale))
  return { lang: TAGS[chosen ?? (installed[0] as string)], lines: readWords(output, scale) }
}

async function tesseract(values: string[], input?: Buffer): Promise<string> {
  // More threads only wait for each other.
  const child = spawn('tesseract', values, { env: { ...process.env, OMP_THREAD_LIMIT: '1' }, stdio: 'pipe' })
  running = child
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', resolve)
  })
  const [output, problem, code] = await Promise.all([text(child.stdout), text(child.stderr), ended])
  if (code !== 0) throw new Error(problem.trim())
  return output
}

/** In shades of grey, as the simplest file that tesseract takes. */
function enlarged({ width, height, data }: PNG, scale: number): Buffer {
  const size = { width: Math.round(width * scale), height: Math.round(height * scale) }
  const grey = new Float32Array(width * height)
  for (let at = 0; at < grey.length; at++) {
    const [red = 0, green = 0, blue = 0] = data.subarray(at * 4, at * 4 + 3)
    grey[at] = 0.299 * red + 0.587 * green + 0.114 * blue
  }
  const pixels = Buffer.alloc(size.width * size.height)
  for (let y = 0, to = 0; y < size.height; y++) {
    const fromY = Math.min(height - 1, Math.max(0, (y + 0.5) / scale - 0.5))
    const top = Math.floor(fromY) * width
    const bottom = Math.ceil(fromY) * width
    const down = fromY % 1
    for (let x = 0; x < size.width; x++) {
      const fromX = Math.min(width - 1, Math.max(0, (x + 0.5) / scale - 0.5))
      const left = Math.floor(fromX)
      const right = Math.ceil(fromX)
      const across = fromX % 1
      const upper = (grey[top + left] as number) * (1 - across) + (grey[top + right] as number) * across
      const lower = (grey[bottom + left] as number) * (1 - across) + (grey[bottom + right] as number) * across
      pixels[to++] = upper * (1 - down) + lower * down
    }
  }
  return Buffer.concat([Buffer.from(`P5 ${size.width} ${size.height} 255\n`), pixels])
}

interface Word {
  t: string
  x: number
  y: number
  w: number
  h: number
}

/**
 * Takes the table of boxes and the text, in either order. The table cuts Korean words into syllables;
 * the text tells which of them belong together.
 */
function readWords(output: string, scale: number): { words: Word[] }[] {
  const isOfTable = (row: string) => row.split('\t').length === 12
  const rows = output.split('\n')
  const written = rows.filter((row) => !isOfTable(row)).join('\n')
  const lines = new Map<string, { words: Word[] }>()
  let at = 0
  for (const row of rows.filter(isOfTable)) {
    const [level, page, block, paragraph, line, , left, top, width, height, , t = ''] = row.split('\t')
    if (level !== '5' || !t.trim()) continue
    const found = written.indexOf(t, at)
    const isJoined = found === at
    if (found >= 0) at = found + t.length
    const [x, y, w, h] = [left, top, width, height].map((length) => Number(length) / scale) as [number, ...number[]]
    const place = [page, block, paragraph, line].join()
    const { words } = lines.get(place) ?? { words: [] }
    lines.set(place, { words })
    const word = { t, x, y, w, h } as Word
    const previous = words.at(-1)
    if (previous && isJoined) words.splice(-1, 1, joined(previous, word))
    else words.push(word)
  }
  return [...lines.values()]
}

function joined(one: Word, other: Word): Word {
  const x = Math.min(one.x, other.x)
  const y = Math.min(one.y, other.y)
  const right = Math.max(one.x + one.w, other.x + other.w)
  const bottom = Math.max(one.y + one.h, other.y + other.h)
  return { t: one.t + other.t, x, y, w: right - x, h: bottom - y }
}
