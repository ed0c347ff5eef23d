import { escapeHtml } from '../escape-html.ts'
import type { ScreenOcrWord } from './recognised-text.ts'

interface SearchablePdfPage {
  imageDataUrl: string
  width: number
  height: number
  /** Placed relative to the picture's corner. */
  words: readonly ScreenOcrWord[]
  language: string
}

/**
 * A page that prints as the picture with its words in place underneath, so that any viewer can search
 * and select them. Each word is stretched to its box; nothing is measured and no script runs.
 */
export function buildSearchablePdfHtml({ imageDataUrl, width, height, words, language }: SearchablePdfPage): string {
  const w = Math.max(1, Math.round(width))
  const h = Math.max(1, Math.round(height))
  const style = [
    `@page{size:${w}px ${h}px;margin:0}`,
    'html,body{margin:0;padding:0;background:white}',
    `.page{position:relative;width:${w}px;height:${h}px;overflow:hidden}`,
    `.page svg,.page img{position:absolute;left:0;top:0;width:${w}px;height:${h}px;display:block}`,
    '.page svg{z-index:0}',
    '.page img{z-index:1}',
    "text{font-family:'Malgun Gothic','Segoe UI','Noto Sans CJK KR',sans-serif;fill:black}",
  ].join('')
  const texts = words
    .filter((word) => word.text.trim() && word.width > 0 && word.height > 0)
    .map(placeWord)
    .join('')
  return [
    `<!DOCTYPE html><html lang="${escapeHtml(language || 'en')}">`,
    `<head><meta charset="utf-8"><style>${style}</style></head>`,
    `<body><div class="page"><svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${w} ${h}">${texts}</svg>`,
    `<img alt="" src="${escapeHtml(imageDataUrl)}"></div></body></html>`,
  ].join('')
}

function placeWord({ text, x, y, width, height }: ScreenOcrWord): string {
  const attributes = {
    x: x.toFixed(1),
    y: (y + 0.82 * height).toFixed(1),
    'font-size': Math.max(1, 0.9 * height).toFixed(1),
    textLength: width.toFixed(1),
    lengthAdjust: 'spacingAndGlyphs',
  }
  const written = Object.entries(attributes).map(([name, value]) => `${name}="${value}"`)
  return `<text ${written.join(' ')}>${escapeHtml(text)}</text>`
}
