import { execFileSync } from 'node:child_process'
import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { selectTrailingCorrections, spanFor } from '../src/main/correction/correction-selection.ts'
import { detectTypos } from '../src/shared/correction/typo-detection.ts'
import { hangulToLatin, latinToHangul } from '../src/shared/hangul/two-set-keyboard.ts'
import { report } from './support/figures.ts'

const MOST_WORDS = 100_000
const ENGLISH = /^[A-Za-z ,.?!']+$/
const FAST_SPAN = spanFor(0, true)
/** Corrections of spelling that fixed lists make whatever the sentence says, such as "lets" to "let's". */
const BY_LIST = 'dictionary'

// The program does this some seconds after its start.
detectTypos('ㅗ디ㅐ dkssud ')
const folder = mkdtempSync(join(tmpdir(), 'vyra-bench-'))
const durations: number[] = []
try {
  // Only unpacked: nothing of them needs to be installed.
  for (const name of ['debian-faq', 'fortunes', 'libreoffice-help-ko']) {
    execFileSync('apt-get', ['-qq', '-o', 'APT::Sandbox::User=root', 'download', name], { cwd: folder })
  }
  for (const name of globSync('*.deb', { cwd: folder })) execFileSync('dpkg', ['-x', name, '.'], { cwd: folder })
  const korean = read(globSync(join(folder, '**/ko/text/**/*.html')))
  const english = read(globSync(join(folder, '**/FAQ/*.en.html')))
  countWrong('Korean help pages', korean)
  countWrong('an English handbook', english)
  countWrong('descriptions of packages', read(globSync('node_modules/*/README.md')))
  countWrong(
    'code',
    read(globSync('{src,scripts,e2e}/**/*.{ts,tsx,mjs}').filter((file) => !file.includes('correction'))),
  )
  countRight('Korean typed in English mode', sentences(korean, /^[가-힣 ,.?!]+$/), hangulToLatin)
  const inKoreanMode = (text: string) => latinToHangul(text).text
  countRight('An English handbook typed in Korean mode', sentences(english, ENGLISH), inKoreanMode)
  const sayings = read(globSync(join(folder, '**/fortunes/{cookie,people,wisdom,work}'))).replace(/\n(?=[^%\n])/g, ' ')
  countRight('English sayings typed in Korean mode', sentences(sayings, ENGLISH), inKoreanMode)
  report('the words before the caret, at one pause', durations)
} finally {
  rmSync(folder, { recursive: true })
}

function read(files: string[]): string {
  return files.map((file) => (file.endsWith('.html') ? readPage(file) : readFileSync(file, 'utf8'))).join('\n')
}

function readPage(file: string): string {
  const signs: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', nbsp: ' ' }
  return readFileSync(file, 'utf8')
    .replace(/<(head|pre|script)\b[\s\S]*?<\/\1>/g, '')
    .replace(/\s+/g, ' ')
    .replace(/<\/(?:p|li|t[dh]|d[td]|h\d|div)>/g, '\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&#(\d+);/g, (_, code) => String.fromCodePoint(Number(code)))
    .replace(/&(\w+);/g, (entity, name) => signs[name] ?? entity)
}

function find(text: string) {
  const look = () => {
    const startedAt = performance.now()
    const found = detectTypos(text, { includeTrailingToken: true })
    return { found, duration: performance.now() - startedAt }
  }
  const first = look()
  // When the machine was busy with something else, the same text is quick the next time.
  durations.push(first.duration > 1 ? Math.min(first.duration, look().duration) : first.duration)
  return first.found
}

/** Types the text word by word, with a pause before and after each blank. */
function countWrong(name: string, text: string): void {
  const wrong: string[] = []
  let byList = 0
  let words = 0
  for (const line of new Set(text.split('\n').map((each) => each.trim().replace(/\s+/g, ' ')))) {
    const seen = new Set<number>()
    for (const { 0: word, index } of line.matchAll(/\S+/g)) {
      words += 1
      const typed = line.slice(0, index + word.length)
      for (const { start, end, from, to, source } of [...find(typed), ...find(`${typed} `)]) {
        if (end < index || seen.has(start)) continue
        seen.add(start)
        if (source === BY_LIST) byList += 1
        else wrong.push(`${from} → ${to}`)
      }
    }
    if (words > MOST_WORDS) break
  }
  const rate = (count: number) => ((count / words) * 10_000).toFixed(1)
  process.stdout.write(
    `Wrong corrections in 10,000 words of ${name} (of ${words}): ${rate(wrong.length)}, by the lists of misspellings ${rate(byList)}\n`,
  )
  if (wrong.length > 0) process.stdout.write(`  ${[...new Set(wrong)].slice(0, 12).join(', ')}\n`)
}

function sentences(text: string, pattern: RegExp): string[] {
  const all = text.split(/(?<=[.?!])\s+|\n+/)
  return [...new Set(all.map((each) => each.trim().replace(/\s+/g, ' ')))].filter(
    (each) => pattern.test(each) && each.split(' ').length >= 3,
  )
}

/** Types whole sentences in the wrong mode, and corrects them at each blank as the program does it. */
function countRight(name: string, meant: string[], inWrongMode: (text: string) => string): void {
  let right = 0
  let rightWords = 0
  let words = 0
  for (const sentence of meant) {
    let text = ''
    for (const word of inWrongMode(sentence).split(' ')) {
      text += `${word} `
      const { corrections } = selectTrailingCorrections(text, find(text), FAST_SPAN)
      for (const { start, end, to } of corrections.reverse()) text = text.slice(0, start) + to + text.slice(end)
    }
    // Korean mode forgets most capitals.
    const written = text.trim().toLowerCase()
    if (written === sentence.toLowerCase()) right += 1
    const corrected = written.split(' ')
    const expected = sentence.toLowerCase().split(' ')
    words += expected.length
    rightWords += expected.filter((word, index) => corrected[index] === word).length
  }
  const share = (part: number, whole: number) => `${((100 * part) / whole).toFixed(1)} %`
  process.stdout.write(
    `${name} that comes back right: ${share(rightWords, words)} of ${words} words, ${share(right, meant.length)} of ${meant.length} whole sentences\n`,
  )
}
